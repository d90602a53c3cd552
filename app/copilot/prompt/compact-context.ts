/** The context for questions about the product: counts instead of bars, orders and signals. */
import { firstPresent, isRecord, readList, readRecord } from '../../shared/value-readers';
import type { CopilotContext } from '../types';

/**
 * Caps on list entries that keep the compact context small, however long the user's lists are.
 */
const MAX_QUOTES = 30;
const MAX_POSITIONS = 20;

/**
 * Portfolio fields that are copied. Anything else in the portfolio is left out of the compact
 * context.
 */
const portfolioFields = [
  'broker',
  'brokerLabel',
  'tradingMode',
  'paper',
  'netLiquidation',
  'buyingPower',
  'cashBalance',
  'dailyPnL',
  'baseCurrency',
  'dollarRate',
  'error',
];

type Fields = Record<string, unknown>;

/**
 * Gives each requested key a value, with null for a missing one, so the agent sees that a figure
 * is unknown. A value that isn't a record gives null as a whole, as for `latestBar` when the chart
 * has none.
 */
function pick(value: unknown, keys: string[]): Fields | null {
  return isRecord(value) ? Object.fromEntries(keys.map((key) => [key, value[key] ?? null])) : null;
}

/**
 * Quotes come with differing field names, and the first one present wins. `{ ticker: 'A',
 * lastPrice: 0, close: 5 }` becomes symbol A with price 0.
 */
const summarizeWatchlistCopilotQuote = (quote: Fields) => ({
  symbol: firstPresent(quote, ['symbol', 'ticker']),
  price: firstPresent(quote, ['price', 'last', 'lastPrice', 'close']),
  changePercent: firstPresent(quote, ['changePercent', 'changePct', 'percentChange']),
  ...pick(quote, ['extendedHours', 'volume', 'status']),
});

/**
 * Unlike the other fields, `instrument` is omitted rather than set to null when it isn't a record.
 */
const summarizeWatchlistCopilotPosition = (position: Fields) => ({
  symbol: position['symbol'] ?? null,
  ...(isRecord(position['instrument']) && { instrument: position['instrument'] }),
  quantity: firstPresent(position, ['quantity', 'qty']),
  averageCost: firstPresent(position, ['averageCost', 'avgCost', 'avgPrice']),
  marketValue: position['marketValue'] ?? null,
  unrealizedPnL: firstPresent(position, ['unrealizedPnL', 'unrealizedPnl']),
});

/**
 * Reads each part defensively, so an empty context still gives the full shape, with nulls, empty
 * lists and zero counts.
 */
export function buildCompactWatchlistCopilotContext(context: CopilotContext): CopilotContext {
  const chart = readRecord(context['chart']);
  const orders = readRecord(context['orders']);
  const strategy = readRecord(context['strategy']);
  // The limit applies before invalid entries are dropped: if 2 of the first 30 quotes aren't
  // records, 28 remain and later ones don't move up.
  const first = (key: string, limit: number) =>
    readList(context[key]).slice(0, limit).filter(isRecord);
  // Bars, orders and signals are reduced to their counts, which tells the agent that the data
  // exists though it isn't included.
  return {
    generatedAt: context['generatedAt'] ?? null,
    marketSession: context['marketSession'] ?? null,
    selectedSymbol: context['selectedSymbol'] || context['symbol'] || null,
    chart: {
      ...pick(chart, ['barSize', 'recentBarSize', 'chartType', 'loading', 'lastRealtimeUpdate']),
      latestBar: pick(chart['latestBar'], ['date', 'close', 'volume']),
      omittedBars: {
        visibleBars: readList(chart['visibleBars']).length,
        recentBars: readList(chart['recentBars']).length,
      },
    },
    marketData: context['marketData'] ?? null,
    watchlist: first('watchlist', MAX_QUOTES).map(summarizeWatchlistCopilotQuote),
    portfolio: pick(context['portfolio'], portfolioFields),
    positions: first('positions', MAX_POSITIONS).map(summarizeWatchlistCopilotPosition),
    orders: {
      selectedSymbolCount: readList(orders['selectedSymbol']).length,
      activeCount: readList(orders['active']).length,
    },
    strategy: {
      selectedSignalCount: readList(strategy['selectedSignals']).length,
      activeRunCount: readList(strategy['activeRuns']).length,
    },
    contextScope: 'compact_product_help',
  };
}
