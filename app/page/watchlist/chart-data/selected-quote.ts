import { canonicalSymbol } from '../../../shared/symbols';
import { useStore } from '../../foundation/store';
import { findPosition } from '../broker/position-prices';
import type { Desk } from '../desk/desk';
import { isOutdated } from '../quotes/is-outdated';
import type { SelectedQuote } from '../types';

/**
 * Returns the selected symbol's figures, each from the first source that has it: its row, the live
 * prices of positions, the account, the chart.
 */
export function getSelectedQuote({ list, broker, chart }: Desk): SelectedQuote {
  const { items, selectedSymbol: symbol } = list.get();
  const { account, marketPrices, previousCloses } = broker.get();
  const { shown, bars, lastRealtimeUpdate, liveStatus } = chart.get();
  const item = symbol ? items.get(symbol) : undefined;
  const key = canonicalSymbol(symbol ?? '');
  const position = findPosition({ account }, symbol);
  const lastBar = shown?.symbol === symbol ? bars.at(-1) : undefined;

  // An order at an outdated price wouldn't close a position after a gap.
  const priceOfRow = item && isOutdated(item) ? null : item?.lastPrice;
  const lastPrice =
    priceOfRow ??
    marketPrices[key] ??
    position?.marketPrice ??
    item?.lastPrice ??
    lastBar?.close ??
    null;
  const previousClose =
    item?.previousClose ?? previousCloses[key] ?? position?.previousClose ?? null;
  const difference =
    lastPrice === null || previousClose === null ? null : lastPrice - previousClose;
  const percent = difference === null || !previousClose ? null : (difference / previousClose) * 100;
  return {
    lastPrice,
    previousClose,
    // After hours, the row's change may be the regular session's, which doesn't fit the price.
    change: difference ?? item?.change ?? null,
    changePercent: percent ?? item?.changePercent ?? null,
    volume: lastBar?.volume ?? item?.volume ?? null,
    lastUpdate: item?.lastUpdate ?? (symbol ? lastRealtimeUpdate : null) ?? lastBar?.date ?? null,
    status: item?.status ?? liveStatus,
    provider: item?.marketDataProvider ?? null,
    dataMode: item?.marketDataMode ?? null,
    dataDelay: item?.marketDataDelay ?? null,
  };
}

/** Re-renders with each price of the selected symbol, but not with those of other positions. */
export function useSelectedQuote(desk: Desk): SelectedQuote {
  const symbol = useStore(desk.list, ({ selectedSymbol }) => selectedSymbol ?? '');
  useStore(desk.list, ({ items }) => items.get(symbol));
  useStore(desk.chart, ({ bars }) => bars);
  useStore(desk.chart, ({ liveStatus }) => liveStatus);
  useStore(desk.broker, ({ account }) => account);
  useStore(desk.broker, ({ marketPrices }) => marketPrices[canonicalSymbol(symbol)]);
  useStore(desk.broker, ({ previousCloses }) => previousCloses[canonicalSymbol(symbol)]);
  return getSelectedQuote(desk);
}
