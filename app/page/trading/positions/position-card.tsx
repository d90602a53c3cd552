import { ArrowDown, ArrowUp } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BrokerPosition } from '../../../shared/broker-records';
import {
  absentFigure,
  formatFixed,
  formatMoment,
  formatSignedPercent,
  isFigure,
  roundHalfAwayFromZero,
  type Figure,
} from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Badge, classNames } from '../../foundation/ui';
import { parseBrokerTime } from '../broker-time';
import { formatOrderPrice } from '../order-prices';
import { CardFigure } from './card-figure';
import type { PositionFigures, Result } from './position-figures';

/** Below zero the sign stands behind the dollar: a value, not a loss. */
const formatValue = (value: Figure) => `$${isFigure(value) ? formatFixed(value) : absentFigure}`;

function formatDailyResult(amount: number): string {
  const rounded = roundHalfAwayFromZero(amount);
  const sign = rounded === 0 ? '' : rounded < 0 ? '-' : '+';
  return `${sign}$${formatFixed(Math.abs(rounded))}`;
}

function formatUnrealized(amount: number | null): string {
  const rounded = roundHalfAwayFromZero(amount ?? 0);
  return (rounded < 0 ? '' : '+') + formatValue(rounded);
}

function ResultFigure({ result, children }: { result: Result; children: ReactNode }) {
  const isLoss = roundHalfAwayFromZero(result.amount ?? 0) < 0;
  const Arrow = isLoss ? ArrowDown : ArrowUp;
  return (
    <span className={classNames('flex flex-col', isLoss ? 'text-loss' : 'text-gain')}>
      <span className="flex items-center gap-0.5 font-semibold">
        <Arrow size={12} aria-hidden className="shrink-0" />
        {children}
      </span>
      {result.percent !== null && (
        <span className="ps-3.5 text-xs">{formatSignedPercent(result.percent)}</span>
      )}
    </span>
  );
}

interface PositionCardProps {
  position: BrokerPosition;
  figures: PositionFigures;
  isSelected: boolean;
  onSelect: () => void;
}

export function PositionCard({ position, figures, isSelected, onSelect }: PositionCardProps) {
  const { t } = useI18n();
  const { symbol, position: quantity, averageCost, openTime } = position;
  const { marketValue, unrealized, daily } = figures;
  const openedAt = parseBrokerTime(openTime);
  const isLong = quantity > 0;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={classNames(
        'block w-full rounded-sm border px-3 py-2 text-left transition-colors focus-visible:-outline-offset-2',
        isSelected ? 'border-gain/40 bg-gain/8' : 'border-line bg-raised hover:border-line-strong',
      )}
    >
      <span className="mb-1.5 flex items-center gap-2">
        <span className="figure text-lg font-semibold">{symbol}</span>
        <Badge tone={isLong ? 'gain' : 'loss'}>
          {t(isLong ? 'portfolio.side.long' : 'portfolio.side.short')}
        </Badge>
        <span className="ms-auto tabular-nums">
          <span className="lang-text">
            {t('portfolio.shares', { count: Math.abs(quantity).toLocaleString('en-US') })}
          </span>
        </span>
      </span>
      <span className="grid grid-cols-2 gap-x-3 gap-y-1.5">
        <CardFigure title={t('portfolio.dailyPnl')}>
          {daily.amount === null ? (
            absentFigure
          ) : (
            <ResultFigure result={daily}>{formatDailyResult(daily.amount)}</ResultFigure>
          )}
        </CardFigure>
        <CardFigure title={t('portfolio.unrealizedPnl')}>
          <ResultFigure result={unrealized}>{formatUnrealized(unrealized.amount)}</ResultFigure>
        </CardFigure>
        <CardFigure title={t('portfolio.avgCost')}>
          {isFigure(averageCost) ? formatOrderPrice(averageCost) : formatValue(null)}
        </CardFigure>
        <CardFigure title={t('portfolio.marketValue')}>{formatValue(marketValue)}</CardFigure>
      </span>
      {openedAt !== null && (
        <span className="mt-1.5 flex justify-between text-xs text-muted">
          <span className="lang-text">{t('portfolio.opened')}</span>
          <span className="figure">{formatMoment(openedAt)}</span>
        </span>
      )}
    </button>
  );
}
