import { BookOpen, ChartLine, Sparkles } from 'lucide-react';
import type { BacktestReply, PythonStrategyMeta } from '../../../shared/python-strategies';
import { absentFigure, formatBarSize } from '../../foundation/format';
import { BidiText, detectTextDirection, translateStarter, useI18n } from '../../foundation/i18n';
import { Button, Dialog } from '../../foundation/ui';
import type { BacktestRunRecord } from '../backtest/run-backtest';
import { ErrorBox } from '../common/error-box';
import { formatSignedUsd, formatUsd } from '../common/money';
import { StatCell } from '../common/stat-cell';
import { defaultBacktestNotional, findSession, isActive } from '../common/strategy-settings';
import { InfographicProgress } from './infographic-progress';
import { useInfographic } from './use-infographic';

function Facts({ strategy }: { strategy: PythonStrategyMeta }) {
  const { t, language } = useI18n();
  const { start, end } = findSession(strategy);
  return (
    <dl className="grid grid-cols-[repeat(auto-fit,minmax(9rem,1fr))] gap-2">
      <StatCell label={t('strategyLab.symbolLabel')} value={strategy.symbol || absentFigure} />
      <StatCell
        label={t('strategyLab.brief.timeframe')}
        value={formatBarSize(strategy.barSize || absentFigure, language)}
      />
      <StatCell
        label={t('strategyLab.brief.session')}
        value={start && end ? `${start}–${end} ET` : absentFigure}
      />
      <StatCell
        label={t('strategyLab.brief.perTrade')}
        value={formatUsd(defaultBacktestNotional(strategy))}
      />
      {isActive(strategy) && (
        <StatCell
          label={t('strategyLab.brief.cadence')}
          value={t('strategyLab.everySecs', { secs: strategy.deployment?.evaluateEverySecs })}
        />
      )}
    </dl>
  );
}

function LastBacktest({
  summary: { totalPnl, wins, trades, winRate },
}: Pick<BacktestReply, 'summary'>) {
  const { t } = useI18n();
  const figures = { pnl: formatSignedUsd(totalPnl), wins, trades, winRate: winRate.toFixed(0) };
  return (
    <p className="flex items-center gap-1.5 text-sm text-muted">
      <ChartLine size={13} aria-hidden />
      {t('strategyLab.brief.lastBacktest')}:{' '}
      <BidiText as="span" className="text-ink">
        {t('strategyLab.brief.lastBacktestValue', figures)}
      </BidiText>
    </p>
  );
}

interface StrategyBriefCardProps {
  strategy: PythonStrategyMeta;
  backtest: BacktestRunRecord | null;
  codexAvailable: boolean;
  onInfographicSaved: (saved: PythonStrategyMeta) => void;
}

/** A strategy's description and settings, with its infographic. */
export function StrategyBriefCard({
  strategy,
  backtest,
  codexAvailable,
  onInfographicSaved,
}: StrategyBriefCardProps) {
  const { t } = useI18n();
  const name = translateStarter(t, strategy.name);
  const text =
    translateStarter(t, strategy.description.trim()) || t('strategyLab.brief.noDescription');
  const infographic = useInfographic(strategy, onInfographicSaved);
  const { image, startedAt, setIsFullViewOpen } = infographic;
  const summary = backtest?.result?.summary;
  const picture = (
    <img src={image} alt={t('strategyLab.infographic.previewAlt', { name })} className="w-full" />
  );

  return (
    <div className="rounded-md border border-line">
      <div className="flex items-center gap-2 border-b border-line px-4 py-2">
        <BookOpen size={14} aria-hidden className="text-muted" />
        <h5 className="me-auto font-medium">{t('strategyLab.brief.title')}</h5>
        {codexAvailable && (
          <div className="flex flex-col items-end gap-1">
            {startedAt === null ? (
              <>
                <Button
                  size="small"
                  title={t('strategyLab.infographic.subtitle')}
                  icon={<Sparkles size={13} className="text-violet" />}
                  onClick={() => void infographic.createStrategyInfographic()}
                >
                  {t(image ? 'strategyLab.infographic.refresh' : 'strategyLab.infographic.create')}
                </Button>
                <p className="text-xs text-muted">{t('strategyLab.infographic.subtitle')}</p>
              </>
            ) : (
              <InfographicProgress startedAt={startedAt} />
            )}
          </div>
        )}
      </div>
      <div className="flex flex-col gap-3 p-4">
        {codexAvailable && <ErrorBox text={infographic.error} />}
        <p dir={detectTextDirection(text)} className="whitespace-pre-line text-soft">
          {text}
        </p>
        <Facts strategy={strategy} />
        {summary && <LastBacktest summary={summary} />}
        {image && (
          <button
            type="button"
            aria-label={t('strategyLab.infographic.openFull')}
            className="cursor-zoom-in overflow-clip rounded-sm border border-line"
            onClick={() => setIsFullViewOpen(true)}
          >
            {picture}
          </button>
        )}
      </div>
      {image && infographic.isFullViewOpen && (
        <Dialog
          width="window"
          title={`${t('strategyLab.infographic.heading')} · ${name}`}
          closeLabel={t('strategyLab.infographic.close')}
          onClose={() => setIsFullViewOpen(false)}
          className="backdrop:backdrop-blur-[2px]"
        >
          {picture}
        </Dialog>
      )}
    </div>
  );
}
