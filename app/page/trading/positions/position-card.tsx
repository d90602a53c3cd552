import { ArrowDown, ArrowUp } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BrokerPosition } from '../../../shared/broker-records';
import { OPTION_CLASS } from '../../../shared/option-contracts';
import {
  absentFigure,
  formatMoment,
  formatMoney,
  formatSignedPercent,
  isFigure,
  roundHalfAwayFromZero,
} from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Badge, changeColor, classNames } from '../../foundation/ui';
import { parseBrokerTime } from '../broker-time';
import { formatOrderPrice } from '../order-prices';
import type { PositionFigures, Result } from './position-figures';

/** A label and its figure on one line. Uses only spans, since the card is a button. */
function Entry({ title, children }: { title: string; children: ReactNode }) {
  return (
    <span className="flex min-w-0 items-baseline justify-between gap-1.5">
      <span className="lang-text truncate text-xs text-muted">{title}</span>
      <span className="figure shrink-0">{children}</span>
    </span>
  );
}

function ResultFigure({ amount, percent }: Result) {
  if (amount === null) return absentFigure;
  const cents = roundHalfAwayFromZero(amount);
  const Arrow = cents < 0 ? ArrowDown : ArrowUp;
  return (
    <span className={classNames('flex items-baseline', changeColor(cents))}>
      <Arrow size={12} aria-hidden className="me-0.5 self-center" />
      <span className="font-semibold">{formatMoney(amount, true)}</span>
      {percent !== null && <span className="ms-2 text-xs">{formatSignedPercent(percent)}</span>}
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
  const { symbol, position: quantity, averageCost, openTime, assetClass } = position;
  const { marketValue, unrealized, daily } = figures;
  const openedAt = parseBrokerTime(openTime);
  const isLong = quantity > 0;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={classNames(
        'block w-full rounded-sm border px-2.5 py-1 text-left leading-4 transition-colors focus-visible:-outline-offset-2',
        isSelected ? 'border-gain/40 bg-gain/8' : 'border-line bg-raised hover:border-line-strong',
      )}
    >
      <span className="flex items-center gap-2">
        <span className="figure text-lg leading-5 font-semibold">{symbol}</span>
        <Badge className="h-4!" tone={isLong ? 'gain' : 'loss'}>
          {t(isLong ? 'portfolio.side.long' : 'portfolio.side.short')}
        </Badge>
        <span className="ms-auto tabular-nums">
          <span className="lang-text">
            {t(assetClass === OPTION_CLASS ? 'portfolio.contracts' : 'portfolio.shares', {
              count: Math.abs(quantity).toLocaleString('en-US'),
            })}
          </span>
        </span>
      </span>
      <Entry title={t('portfolio.dailyPnl')}>
        <ResultFigure {...daily} />
      </Entry>
      <Entry title={t('portfolio.unrealizedPnl')}>
        <ResultFigure {...unrealized} />
      </Entry>
      <span className="flex flex-wrap justify-between gap-x-3">
        <Entry title={t('portfolio.avgCost')}>
          {isFigure(averageCost) ? formatOrderPrice(averageCost) : absentFigure}
        </Entry>
        <Entry title={t('portfolio.marketValue')}>
          {marketValue === null ? absentFigure : formatMoney(marketValue)}
        </Entry>
      </span>
      {openedAt !== null && (
        <Entry title={t('portfolio.opened')}>
          <span className="text-xs text-muted">{formatMoment(openedAt)}</span>
        </Entry>
      )}
    </button>
  );
}
