/*
 * Renders one open position as a compact card with its side, quantity, results, prices and opening
 * time. The stored position supplies identity, average cost and currency, while market value and
 * both results arrive already computed, so the card does no profit arithmetic of its own. The body
 * is built once and then put into one of two frames: a static box for a position with an
 * instrument, or a toggle button for the rest. Unknown figures get a placeholder, but the stop
 * warning and the opening time disappear entirely when they don't apply.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BrokerPosition } from '../../../shared/broker-records';
import { instrumentListing, instrumentName } from '../../../shared/instruments';
import { toMilliseconds } from '../../../shared/value-readers';
import {
  absentFigure,
  formatMoment,
  formatMoney,
  formatSignedPercent,
  isFigure,
  roundHalfAwayFromZero,
} from '../../foundation/format';
import { localeForLanguage, useI18n } from '../../foundation/i18n';
import { Badge, changeColor, classNames } from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';
import { quantityTextOf } from '../quantity-text';
import type { PositionFigures, Result } from './position-figures';

/** A label and its figure on one line. Uses only spans, since the card is a button. */
function Entry({ title, children }: { title: string; children: ReactNode }) {
  return (
    <span className="flex min-w-0 items-baseline justify-between gap-1.5">
      <span className="truncate text-xs text-muted">{title}</span>
      <span className="figure shrink-0">{children}</span>
    </span>
  );
}

/**
 * Amount and percentage can be unknown independently. Without an amount nothing else is shown,
 * even if a percentage exists; without a percentage the amount stands alone.
 */
function ResultFigure({ amount, percent, currency }: Result & { currency: string | null }) {
  if (amount === null) return absentFigure;
  // Arrow and colour follow the rounded amount, not the raw one, so a loss too small to show isn't
  // marked as a fall. A result that rounds to zero gets the up arrow, since even -0 < 0 is false.
  const cents = roundHalfAwayFromZero(amount);
  const Arrow = cents < 0 ? ArrowDown : ArrowUp;
  return (
    <span className={classNames('flex items-baseline', changeColor(cents))}>
      <Arrow size={12} aria-hidden className="me-0.5 self-center" />
      <span className="font-semibold">{formatMoney(amount, true, 2, currency)}</span>
      {percent !== null && <span className="ms-2 text-xs">{formatSignedPercent(percent)}</span>}
    </span>
  );
}

interface PositionCardProps {
  position: BrokerPosition;
  figures: PositionFigures;
  /** Shares whose stop-loss was refused, or has ended. */
  unprotected: number;
  isSelected: boolean;
  onSelect: () => void;
}

export function PositionCard({
  position,
  figures,
  unprotected,
  isSelected,
  onSelect,
}: PositionCardProps) {
  const { t, language } = useI18n();
  // The quantity is signed: -100 means 100 shares sold short. The sign becomes the side badge, and
  // the count beside it uses the absolute value, so this reads as short and 100.
  const { position: quantity, averageCost, openTime, instrument } = position;
  const { marketValue, unrealized, daily } = figures;
  const openedAt = toMilliseconds(openTime);
  const isLong = quantity > 0;
  // Null when there is no instrument, and the formatters receive that null instead of a currency
  // code.
  const currency = instrument?.currency ?? null;
  // Shared by both frames so that their size and spacing stay equal; border and background colours
  // are added by each frame.
  const frameClass = 'block w-full rounded-sm border px-2.5 py-1 text-start leading-4';
  const content = (
    <>
      <span className="flex flex-wrap items-center gap-x-2">
        <span className="figure text-lg leading-5 font-semibold">{instrumentName(position)}</span>
        <Badge className="h-4!" tone={isLong ? 'gain' : 'loss'}>
          {t(isLong ? 'portfolio.side.long' : 'portfolio.side.short')}
        </Badge>
        {instrument && (
          <span className="figure text-xs text-muted">{instrumentListing(instrument)}</span>
        )}
        <span className="ms-auto tabular-nums">
          {t(quantityTextOf(position), { count: Math.abs(quantity).toLocaleString('en-US') })}
        </span>
      </span>
      <Entry title={t('portfolio.dailyPnl')}>
        <ResultFigure {...daily} currency={currency} />
      </Entry>
      <Entry title={t('portfolio.unrealizedPnl')}>
        <ResultFigure {...unrealized} currency={currency} />
      </Entry>
      <span className="flex flex-wrap justify-between gap-x-3">
        <Entry title={t('portfolio.avgCost')}>
          {isFigure(averageCost) ? formatOrderPrice(averageCost, currency) : absentFigure}
        </Entry>
        <Entry title={t('portfolio.marketValue')}>
          {formatMoney(marketValue, false, 2, currency)}
        </Entry>
      </span>
      {unprotected > 0 && (
        <span className="my-0.5 block rounded-sm bg-warn/10 px-1.5 py-0.5 text-xs text-warn">
          {t('portfolio.missingStop', { count: unprotected.toLocaleString('en-US') })}
        </span>
      )}
      {openedAt !== null && (
        <Entry title={t('portfolio.opened')}>
          <span className="text-xs text-muted">
            {formatMoment(openedAt, localeForLanguage(language))}
          </span>
        </Entry>
      )}
    </>
  );
  // It has no chart and no ticket here.
  if (instrument) {
    // This frame ignores isSelected and onSelect, so a caller can pass them for any position
    // without making this card clickable.
    return <div className={classNames(frameClass, 'border-line bg-raised')}>{content}</div>;
  }
  // The pressed state tells assistive technology what the green tint shows by colour. Selection is
  // owned by the parent: a click only calls onSelect.
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={classNames(
        frameClass,
        'transition-colors focus-visible:-outline-offset-2',
        isSelected ? 'border-gain/40 bg-gain/8' : 'border-line bg-raised hover:border-line-strong',
      )}
    >
      {content}
    </button>
  );
}
