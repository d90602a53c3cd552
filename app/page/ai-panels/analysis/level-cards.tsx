import { ChartLine, Check } from 'lucide-react';
import { useState } from 'react';
import type { StockAnalysis, StockAnalysisLevel } from '../../../shared/stock-analysis';
import { absentFigure, formatFixed, formatSignedPercent } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import {
  biasTones,
  formatAnalysisPrice,
  levelTones,
  strengthTones,
  translateAnalysisLabel,
} from '../../foundation/stock-analysis';
import { Badge, Button, classNames, FigureTile, toneText } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import { AnalysisCard } from './analysis-card';

const formatDollars = (price: number | null) =>
  price === null ? absentFigure : `$${formatAnalysisPrice(price)}`;

function KeyLevelCard({
  level,
  lastPrice,
}: {
  level: StockAnalysisLevel;
  lastPrice: number | null;
}) {
  const { t } = useI18n();
  const { kind, price, strength, label } = level;
  const distance = lastPrice ? ((price - lastPrice) / lastPrice) * 100 : null;
  return (
    <li className="flex flex-col gap-1 rounded-sm bg-white/3 px-3 py-2">
      <div className="flex flex-wrap items-center justify-between gap-1">
        <span className={classNames('text-sm font-medium', toneText[levelTones[kind]])}>
          {translateAnalysisLabel(kind, 'levelKind', t)}
        </span>
        <Badge tone={strengthTones[strength]}>
          {translateAnalysisLabel(strength, 'strength', t)}
        </Badge>
      </div>
      <div className="flex flex-wrap items-baseline justify-between gap-x-2">
        <span className="figure text-lg font-semibold">{formatDollars(price)}</span>
        {distance !== null && (
          <span className={classNames('figure text-sm', distance < 0 ? 'text-loss' : 'text-gain')}>
            {formatSignedPercent(distance)}
          </span>
        )}
      </div>
      {label && (
        <p className="text-xs text-muted">
          <Prose text={label} />
        </p>
      )}
    </li>
  );
}

interface KeyLevelsCardProps {
  levels: readonly StockAnalysisLevel[];
  lastPrice: number | null;
  onPlot: () => void;
  onClear: () => void;
}

export function KeyLevelsCard({ levels, lastPrice, onPlot, onClear }: KeyLevelsCardProps) {
  const { t } = useI18n();
  const [isPlotted, setPlotted] = useState(false);
  const toggle = (
    <Button
      size="small"
      aria-pressed={isPlotted}
      icon={isPlotted ? <Check size={13} /> : <ChartLine size={13} />}
      onClick={() => {
        (isPlotted ? onClear : onPlot)();
        setPlotted(!isPlotted);
      }}
    >
      {t(isPlotted ? 'stockAnalysis.levels.plotted' : 'stockAnalysis.levels.plot')}
    </Button>
  );
  return (
    <AnalysisCard section="keyLevels" tone="info" aside={toggle}>
      {levels.length === 0 ? (
        <p className="text-muted">{t('stockAnalysis.levels.empty')}</p>
      ) : (
        <ul className="grid grid-cols-2 gap-2 sm:grid-cols-3 xl:grid-cols-4">
          {levels.map((level, index) => (
            <KeyLevelCard key={index} level={level} lastPrice={lastPrice} />
          ))}
        </ul>
      )}
    </AnalysisCard>
  );
}

function Condition({ name, text }: { name: 'trigger' | 'invalidation'; text: string }) {
  const { t } = useI18n();
  if (!text) return null;
  return (
    <div
      className={classNames(
        'rounded-sm px-3 py-2',
        name === 'trigger' ? 'bg-white/3' : 'bg-loss/8',
      )}
    >
      <p className={classNames('text-xs', name === 'trigger' ? 'text-muted' : 'text-loss')}>
        {t(`stockAnalysis.trade.${name}`)}
      </p>
      <p className="text-sm text-soft">
        <Prose text={text} />
      </p>
    </div>
  );
}

export function TradeIdeaCard({ analysis: { bias, tradeIdea } }: { analysis: StockAnalysis }) {
  const { t } = useI18n();
  const { side, timeFrame, rr, trigger, invalidation } = tradeIdea;
  const tone = biasTones[bias];
  const chip =
    side === 'wait'
      ? t('stockAnalysis.trade.wait')
      : `${translateAnalysisLabel(side, 'side', t)} · ${translateAnalysisLabel(timeFrame, 'timeframe', t)}`;
  return (
    <AnalysisCard section="tradeIdea" tone={tone} tinted aside={<Badge tone={tone}>{chip}</Badge>}>
      {side === 'wait' ? (
        <p>
          <Prose text={trigger || t('stockAnalysis.trade.noActionable')} />
        </p>
      ) : (
        <>
          <div className="flex flex-wrap gap-2 *:flex-auto">
            {(['entry', 'stop', 'target'] as const).map((name) => (
              <FigureTile
                key={name}
                label={t(`stockAnalysis.trade.${name}`)}
                value={formatDollars(tradeIdea[name])}
                color={toneText[levelTones[name]]}
              />
            ))}
          </div>
          {rr !== null && (
            <p className="flex justify-between px-3">
              <span className="text-muted">{t('stockAnalysis.trade.rr')}</span>
              <span className="figure font-semibold">{formatFixed(rr)} : 1</span>
            </p>
          )}
          <Condition name="trigger" text={trigger} />
        </>
      )}
      <Condition name="invalidation" text={invalidation} />
    </AnalysisCard>
  );
}
