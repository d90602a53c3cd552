/** What strategies and alerts get to see of a symbol. */
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isSameSymbol, normalizeSymbol } from '../../../shared/symbols';
import {
  buildStrategyContext,
  type SymbolInput,
  type WatchItemSnapshot,
} from '../../strategy-engine';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';
import type { WatchlistItem } from '../types';

const MINUTE_MS = 60_000;

/** Whose bars are read. */
export type ContextKind = 'strategyBars' | 'alertBars';

/** A row rests while nobody looks. The bars of strategies go on. */
function isOvertaken({ status, lastUpdate }: WatchlistItem, bar: MarketBar | undefined): boolean {
  const barEnd = bar ? Date.parse(bar.date) + MINUTE_MS : -Infinity;
  return status === 'idle' && barEnd > (lastUpdate ? Date.parse(lastUpdate) : -Infinity);
}

/** A symbol's figures of this moment: those of its row, else of its newest minute. */
export function describeQuote(
  item: WatchlistItem | undefined,
  bar: MarketBar | undefined,
): WatchItemSnapshot {
  const row = item && isOvertaken(item, bar) ? undefined : item;
  const lastPrice = row?.lastPrice ?? bar?.close ?? null;
  const previousClose = item?.previousClose ?? null;
  const change = lastPrice === null || !previousClose ? null : lastPrice - previousClose;
  return {
    lastPrice,
    previousClose,
    change: row?.change ?? change,
    changePercent: row?.changePercent ?? (change === null ? null : (change / previousClose!) * 100),
    volume: row?.volume ?? bar?.volume ?? null,
    lastUpdate: row?.lastUpdate ?? bar?.date ?? null,
    realtimeSource: row?.realtimeSource ?? (bar ? 'bar' : 'unknown'),
    marketDataProvider: item?.marketDataProvider ?? null,
    marketDataMode: item?.marketDataMode ?? null,
    marketDataDelay: item?.marketDataDelay ?? null,
    status: row?.status ?? (bar ? 'streaming' : 'idle'),
  };
}

function describeSymbol(desk: Desk, kind: ContextKind, symbol: string): SymbolInput {
  const { items, selectedSymbol } = desk.list.get();
  const { signalBars, [kind]: series } = desk.strategies.get();
  // Only minutes: in longer bars a strategy would find crossings that never were.
  const minutes = series[symbol]?.['1 min'] ?? (symbol === selectedSymbol ? signalBars : []);
  const watchItem = describeQuote(items.get(symbol), minutes.at(-1));
  return {
    symbol,
    chartBarSize: '1 min',
    signalBars: minutes,
    barSeries: series[symbol],
    watchItem,
    lastRealtimeUpdate: watchItem.lastUpdate ?? desk.chart.get().lastRealtimeUpdate,
  };
}

/** Whether it is known what the account holds, or at least that it can't be read. */
const isBrokerHeard = ({ account, accountFailures, trades, tradesError }: BrokerState) =>
  (account !== null || accountFailures.count > 0) && (trades !== null || tradesError !== null);

/**
 * Null before the symbol's minutes and the broker's answers are there: on less, a strategy would
 * take a held position for none, or missing bars for a fall.
 */
export function buildSymbolContext(
  desk: Desk,
  kind: ContextKind,
  symbol: string,
  contextSymbols: readonly string[] = [],
): StrategyContext | null {
  const broker = desk.broker.get();
  const described = describeSymbol(desk, kind, symbol);
  if (described.signalBars.length === 0 || !isBrokerHeard(broker)) return null;
  const isSame = (one: { symbol: string }) =>
    isSameSymbol(normalizeSymbol(one.symbol), normalizeSymbol(symbol));
  return buildStrategyContext({
    ...described,
    contextSymbols: Object.fromEntries(
      contextSymbols
        .filter((other) => other !== symbol)
        .map((other) => [other, describeSymbol(desk, kind, other)]),
    ),
    position: broker.account?.positions.find(isSame),
    openOrders: broker.trades ? broker.activeOrders.filter(isSame) : undefined,
    portfolioSnapshot: broker.account,
  });
}
