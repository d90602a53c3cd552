import { Moon, TrendingDown, TrendingUp, X } from 'lucide-react';
import { memo } from 'react';
import { absentFigure, formatSignedPercent } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { classNames, IconButton } from '../../foundation/ui';
import { formatOrderPrice, formatPriceMove } from '../../trading';
import { useDesk } from '../desk/desk';
import { removeSymbol } from '../list/list-changes';
import { selectSymbol } from '../list/select-symbol';
import { getQuoteDisplay } from '../quotes/quote-display';
import { findPriceProblem } from '../quotes/use-standing-prices';
import type { LiveStatus, WatchlistItem } from '../types';

const dotColors: Record<LiveStatus, string> = {
  streaming: 'bg-accent',
  connecting: 'bg-warn',
  error: 'bg-loss',
  idle: 'bg-track',
};

/** Colors by the formatted sign, so that a change that rounds to zero stays neutral. */
const colorOf = (formatted: string) =>
  ({ '-': 'text-loss', '+': 'text-gain' })[formatted.charAt(0)] ?? 'text-muted';

const withPercent = (change: number, percent: number, price: number) =>
  `${formatPriceMove(change, price)} (${formatSignedPercent(percent)})`;

interface DayChangeProps {
  change: number;
  percent: number;
  price: number;
}

function DayChange({ change, percent, price }: DayChangeProps) {
  const formatted = withPercent(change, percent, price);
  const Trend = formatted.startsWith('-') ? TrendingDown : TrendingUp;
  return (
    <span className={classNames('figure flex items-center gap-1 text-xs', colorOf(formatted))}>
      <Trend size={12} aria-hidden />
      {formatted}
    </span>
  );
}

/** Shown below the symbol: the extended-hours quote, or else the last price move. */
function SecondaryQuote({ item }: { item: WatchlistItem }) {
  const { t } = useI18n();
  const { showExtendedQuote, ...quote } = getQuoteDisplay(item);
  const { secondaryPrice: price, secondaryChange: change } = quote;
  const percent = quote.secondaryChangePercent;
  if (!showExtendedQuote) {
    if (item.lastPriceDelta === null) return null;
    const move = formatPriceMove(item.lastPriceDelta, item.lastPrice ?? 1);
    return (
      <span title={t('watchlist.lastMove')} className={classNames('figure text-xs', colorOf(move))}>
        {move}
      </span>
    );
  }
  return (
    <>
      {price !== null && (
        <span className="figure leading-4 text-soft">{formatOrderPrice(price)}</span>
      )}
      {percent !== null && (
        <span
          className={classNames(
            'figure flex items-center gap-1 text-xs',
            colorOf(formatSignedPercent(percent)),
          )}
        >
          <Moon size={11} aria-hidden />
          {change === null
            ? formatSignedPercent(percent)
            : withPercent(change, percent, price ?? 1)}
        </span>
      )}
    </>
  );
}

/** Keeps the keyboard focus in the list when a row is removed. */
function focusNeighbor(button: Element): void {
  const row = button.closest('li');
  const neighbor = row?.nextElementSibling ?? row?.previousElementSibling;
  neighbor?.querySelector('button')?.focus();
}

interface WatchlistRowProps {
  symbol: string;
  /** Whether Tab reaches this row. */
  isTabStop: boolean;
}

/** Subscribes to its own symbol only, so that a price re-renders one row. */
export const WatchlistRow = memo(function WatchlistRow({ symbol, isTabStop }: WatchlistRowProps) {
  const { t } = useI18n();
  const desk = useDesk();
  const item = useStore(desk.list, ({ items }) => items.get(symbol));
  const isSelected = useStore(desk.list, ({ selectedSymbol }) => selectedSymbol === symbol);
  if (!item) return null;
  const tabIndex = isTabStop ? 0 : -1;
  const { primaryPrice, primaryChange, primaryChangePercent } = getQuoteDisplay(item);

  return (
    <li className="group relative">
      <button
        type="button"
        tabIndex={tabIndex}
        aria-pressed={isSelected}
        onClick={() => selectSymbol(desk, symbol)}
        className={classNames(
          'grid w-full grid-cols-[minmax(0,1fr)_auto] gap-x-2 rounded-sm border px-3 py-1.5 text-start transition-colors focus-visible:-outline-offset-2',
          isSelected
            ? 'border-accent/40 bg-accent/8 shadow-[0_0_16px_rgb(0_217_113/0.08)]'
            : 'border-transparent hover:bg-white/4',
        )}
      >
        <span className="flex min-w-0 items-center gap-2">
          <span className="figure truncate font-semibold">{symbol}</span>
          <span
            aria-hidden
            title={findPriceProblem(item)}
            className={classNames('size-1.5 shrink-0 rounded-full', dotColors[item.status])}
          />
        </span>
        <span className="figure justify-self-end text-lg leading-5 font-medium">
          {primaryPrice === null ? absentFigure : formatOrderPrice(primaryPrice)}
        </span>
        <span className="col-start-2 row-start-2 flex h-4 justify-end">
          {primaryChange !== null && primaryChangePercent !== null && (
            <DayChange
              change={primaryChange}
              percent={primaryChangePercent}
              price={primaryPrice ?? 1}
            />
          )}
        </span>
        {/* With a six-digit price, only the price fits. */}
        <span className="col-start-1 row-start-2 flex h-4 flex-wrap gap-x-1.5 overflow-hidden">
          <SecondaryQuote item={item} />
        </span>
      </button>
      <IconButton
        size="small"
        tabIndex={tabIndex}
        label={t('watchlist.removeSymbol', { symbol })}
        onClick={({ currentTarget }) => {
          focusNeighbor(currentTarget);
          removeSymbol(desk, symbol);
        }}
        className="absolute top-0.5 end-29 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      >
        <X size={13} />
      </IconButton>
    </li>
  );
});
