/** P&L per symbol. Trades must be sorted by time. */
import { groupBy } from '../shared/group-by';
import type {
  CumulativePoint,
  DailySymbolSummary,
  DetailedTrade,
  SymbolMetrics,
  TradeRecord,
} from '../shared/trading-performance';
import { safeIsoDate } from '../shared/value-readers';
import { measureTrades } from './trade-figures';

/** Best symbol first. */
export function summarizeSymbols(trades: readonly TradeRecord[]): DailySymbolSummary[] {
  const summaries = [...groupBy(trades, ({ symbol }) => symbol)].map(([symbol, ofSymbol]) => {
    const { totals, ...figures } = measureTrades(ofSymbol);
    const [first, last] = [ofSymbol[0].timestamp, ofSymbol.at(-1)!.timestamp];
    return {
      symbol,
      ...totals,
      ...figures,
      firstTimestamp: first,
      lastTimestamp: last,
      firstTradeTime: safeIsoDate(first),
      lastTradeTime: safeIsoDate(last),
    };
  });
  return summaries.sort((one, other) => other.netPnl - one.netPnl);
}

/** Adds the running total to each trade. */
export function* followTrades(trades: readonly TradeRecord[]): Generator<DetailedTrade> {
  let [position, realized] = [0, 0];
  for (const trade of trades) {
    position += trade.quantity;
    realized += trade.realizedPnl;
    yield {
      positionAfter: position,
      netPnl: trade.realizedPnl,
      cumulativeRealized: realized,
      cumulativeNet: realized,
      // Last, because that makes the copy ten times as fast.
      ...trade,
    };
  }
}

export function* drawResults(trades: readonly TradeRecord[]): Generator<CumulativePoint> {
  let realized = 0;
  for (const { realizedPnl, isoTime } of trades) {
    realized += realizedPnl;
    if (isoTime) yield { time: isoTime, realized, net: realized };
  }
}

function findLargestPosition(trades: readonly TradeRecord[]): number {
  let [position, largest] = [0, 0];
  for (const { quantity } of trades) {
    position += quantity;
    largest = Math.max(largest, Math.abs(position));
  }
  return largest;
}

export function measureSymbol(symbol: string, trades: readonly TradeRecord[]): SymbolMetrics {
  const { totals, bestTrade, worstTrade } = measureTrades(trades);
  const { winningTrades: wins, losingTrades: losses, ...figures } = totals;
  const maxPosition = findLargestPosition(trades);
  return { symbol, ...figures, wins, losses, bestTrade, worstTrade, maxPosition };
}
