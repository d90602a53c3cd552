import { canonicalSymbol, isSameSymbol } from '../../../shared/symbols';
import { isFigure } from '../../foundation/format';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';
import { currentTradingDate, hasSessionBegun } from '../market-day';
import { isOutdated } from '../quotes/is-outdated';

export const findPosition = ({ account }: Pick<BrokerState, 'account'>, symbol: string | null) =>
  account?.positions.find((held) => isSameSymbol(held.symbol, symbol ?? ''));

/** Returns the watchlist's spelling of a broker's symbol, or the symbol itself if it has no row. */
export function toListedSymbol({ list }: Desk, symbol: string): string {
  const { items, symbols } = list.get();
  if (items.has(symbol)) return symbol;
  return symbols.find((listed) => isSameSymbol(listed, symbol)) ?? symbol;
}

/**
 * The prices for the position cards, keyed by the broker's symbols. A row's price takes precedence
 * over the position's own stream, so that card and row agree; for the previous close the stream
 * does.
 */
export function getPositionPrices(desk: Desk, account = desk.broker.get().account) {
  const { marketPrices, previousCloses } = desk.broker.get();
  const marketPricesBySymbol: Record<string, number> = {};
  const previousClosesBySymbol: Record<string, number | null> = {};
  for (const position of account?.positions ?? []) {
    if (position.instrument) continue;
    const symbol = position.symbol.trim().toUpperCase();
    const key = canonicalSymbol(symbol);
    const row = desk.list.get().items.get(toListedSymbol(desk, symbol));
    const price =
      row && isOutdated(row) ? undefined : [row?.lastPrice, marketPrices[key]].find(isFigure);
    if (price !== undefined) marketPricesBySymbol[symbol] = price;
    const closeDate = row?.previousCloseDate ?? null;
    const isCloseOld = closeDate !== null && closeDate < currentTradingDate(symbol);
    const closeOfRow = isCloseOld ? null : (row?.previousClose ?? null);
    // At night and at weekends nothing has been won or lost yet today.
    previousClosesBySymbol[symbol] = hasSessionBegun(symbol)
      ? (previousCloses[key] ?? closeOfRow)
      : (price ?? position.marketPrice);
  }
  return { marketPricesBySymbol, previousClosesBySymbol };
}

/** Re-renders only when a position's price or previous close changes. */
export function usePositionPrices(desk: Desk): ReturnType<typeof getPositionPrices> {
  const describe = () => JSON.stringify(getPositionPrices(desk));
  useStore(desk.list, describe);
  useStore(desk.broker, describe);
  return getPositionPrices(desk);
}
