import type { DetailedTrade } from '../../../shared/trading-performance';

/** Largest gap between two fills of the same execution. */
const SAME_EXECUTION_MS = 5_000;

export interface Execution {
  id: string;
  symbol: string;
  side: 'BUY' | 'SELL';
  /** Shares, always positive. */
  size: number;
  price: number;
  netPnl: number;
  dateTime: string;
  fills: number;
  /** Times of the first and last fill in epoch milliseconds. */
  firstTime: number | null;
  lastTime: number | null;
}

function toExecution(trade: DetailedTrade): Execution {
  const { tradeId, symbol, side, absQuantity, price, netPnl, dateTime, timestamp } = trade;
  return {
    id: tradeId,
    symbol,
    side,
    size: absQuantity,
    price,
    netPnl,
    dateTime,
    fills: trade.fillCount ?? 1,
    firstTime: trade.firstTimestamp ?? timestamp,
    lastTime: trade.lastTimestamp ?? timestamp,
  };
}

/**
 * Lists the trades ungrouped. Fills that have the broker's order id already are one trade per
 * order.
 */
export function listFills(trades: readonly DetailedTrade[]): Execution[] {
  return trades.map(toExecution);
}

function joinExecutions(row: Execution, next: Execution): Execution {
  const size = row.size + next.size;
  return {
    ...row,
    id: `${row.id},${next.id}`,
    size,
    price: size > 0 ? (row.price * row.size + next.price * next.size) / size : row.price,
    netPnl: row.netPnl + next.netPnl,
    dateTime: next.dateTime,
    fills: row.fills + next.fills,
    lastTime: next.lastTime,
  };
}

/**
 * Groups fills of one symbol and side. The gap counts from the previous fill, so a long execution
 * stays in one piece.
 */
export function groupFills(trades: readonly DetailedTrade[]): Execution[] {
  const rows: Execution[] = [];
  for (const trade of trades.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0))) {
    const next = toExecution(trade);
    const row = rows.at(-1);
    const continues =
      row?.symbol === next.symbol &&
      row.side === next.side &&
      row.lastTime !== null &&
      trade.timestamp !== null &&
      Math.abs(trade.timestamp - row.lastTime) <= SAME_EXECUTION_MS;
    if (continues) rows[rows.length - 1] = joinExecutions(row, next);
    else rows.push(next);
  }
  return rows;
}
