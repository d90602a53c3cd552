import type { DetailedTrade } from '../../../shared/trading-performance';

/** Largest gap between two fills of the same execution. */
const SAME_EXECUTION_MS = 5_000;

/** A trade may consist of several fills already, if they have the broker's order id. */
export const countFills = ({ fillCount }: DetailedTrade) => fillCount ?? 1;

/** When its first and last fill came, in milliseconds since 1970. Null if unknown. */
export const timesOf = ({ timestamp, firstTimestamp, lastTimestamp }: DetailedTrade) =>
  [firstTimestamp ?? timestamp, lastTimestamp ?? timestamp] as const;

function joinTrades(row: DetailedTrade, next: DetailedTrade): DetailedTrade {
  const absQuantity = row.absQuantity + next.absQuantity;
  const value = row.price * row.absQuantity + next.price * next.absQuantity;
  return {
    ...row,
    tradeId: `${row.tradeId},${next.tradeId}`,
    absQuantity,
    price: absQuantity > 0 ? value / absQuantity : row.price,
    netPnl: row.netPnl + next.netPnl,
    dateTime: next.dateTime,
    fillCount: countFills(row) + countFills(next),
    firstTimestamp: timesOf(row)[0],
    lastTimestamp: timesOf(next)[1],
  };
}

/**
 * Groups fills of one symbol and side. The gap counts from the previous fill, so a long execution
 * stays in one piece.
 */
export function groupFills(trades: readonly DetailedTrade[]): DetailedTrade[] {
  const rows: DetailedTrade[] = [];
  for (const trade of trades.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0))) {
    const row = rows.at(-1);
    const lastTime = row && timesOf(row)[1];
    const continues =
      row?.symbol === trade.symbol &&
      row.side === trade.side &&
      lastTime != null &&
      trade.timestamp !== null &&
      Math.abs(trade.timestamp - lastTime) <= SAME_EXECUTION_MS;
    if (continues) rows[rows.length - 1] = joinTrades(row, trade);
    else rows.push(trade);
  }
  return rows;
}
