import { ALL_DATES, normalizeDateInput } from '../shared/date-inputs';
import type { TradeRecord } from '../shared/trading-performance';
import { readText } from '../shared/value-readers';
import { drawResults, followTrades, measureSymbol, summarizeSymbols } from './symbol-figures';
import { measureTrades } from './trade-figures';

const ALL_SYMBOLS = 'ALL';

/** The query of a request, as it came. */
export interface DayQuery {
  date?: unknown;
  symbol?: unknown;
}

function listDistinct(values: string[]): string[] {
  return [...new Set(values)].sort();
}

/** The newest day where none is asked for, and all symbols where the one asked for wasn't traded. */
export function reportDay(trades: readonly TradeRecord[], query: DayQuery) {
  const dates = listDistinct(trades.map(({ tradeDate }) => tradeDate)).reverse();
  const date = normalizeDateInput(query.date) ?? dates[0] ?? null;
  const ofDay = date === ALL_DATES ? trades : trades.filter(({ tradeDate }) => tradeDate === date);

  const symbols = listDistinct(ofDay.map((trade) => trade.symbol));
  const asked = readText(query.symbol).trim().toUpperCase();
  const isOne = asked !== ALL_SYMBOLS && symbols.includes(asked);
  const scope = isOne ? asked : ALL_SYMBOLS;
  const ofSymbol = isOne ? ofDay.filter(({ symbol }) => symbol === asked) : ofDay;
  return {
    availableDates: dates.length > 0 ? [ALL_DATES, ...dates] : [],
    date,
    availableSymbols: symbols.length > 0 ? [ALL_SYMBOLS, ...symbols] : [],
    symbol: ofDay.length > 0 ? scope : null,
    symbolSummary: ofDay.length > 0 ? measureSymbol(scope, ofSymbol) : null,
    trades: followTrades(ofSymbol),
    cumulativeSeries: drawResults(ofSymbol),
    dayCumulativeSeries: drawResults(ofDay),
    dayTotals: measureTrades(ofDay).totals,
    symbolOverview: summarizeSymbols(ofDay),
  };
}
