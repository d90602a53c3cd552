import type { DetailedTrade } from '../../../shared/trading-performance';

/** Fills of one symbol and side that follow one another within it count as one execution. */
const SAME_EXECUTION_MS = 5_000;

export interface Execution {
  id: string;
  symbol: string;
  side: 'BUY' | 'SELL';
  /** Shares, without a sign. */
  size: number;
  price: number;
  netPnl: number;
  dateTime: string;
  fills: number;
  /** Of the first and the last fill, in milliseconds since 1970. */
  firstTime: number | null;
  lastTime: number | null;
}

function toExecution(trade: DetailedTrade): Execution {
  const { tradeId, symbol, side, absQuantity, price, netPnl, dateTime, timestamp } = trade;
  return {
    ...{ id: tradeId, symbol, side, size: absQuantity, price, netPnl, dateTime },
    fills: trade.fillCount ?? 1,
    firstTime: trade.firstTimestamp ?? timestamp,
    lastTime: trade.lastTimestamp ?? timestamp,
  };
}

/** The trades as they come: one for each order whose number the broker told. */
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

/** Each fill is measured against the one before, so a busy execution may take longer than 5 s. */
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
