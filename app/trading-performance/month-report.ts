import { NEWEST, type LocalTrades, type TradePeriod } from '../local_trade_store_service';
import { groupBy } from '../shared/group-by';
import type { TradeAggregate, TradeRecord } from '../shared/trading-performance';
import { readText } from '../shared/value-readers';
import { isClosing, measureTrades, ratio } from './trade-figures';

/** Consecutive trades of one symbol and side within this time count as one decision. */
const SAME_DECISION_MS = 5_000;

function countDecisions(trades: readonly TradeRecord[]): number {
  let last: TradeRecord | undefined;
  let count = 0;
  for (const trade of trades) {
    const isSame =
      last?.symbol === trade.symbol &&
      last.side === trade.side &&
      (trade.timestamp ?? Infinity) - (last.timestamp ?? 0) <= SAME_DECISION_MS;
    if (!isSame) count += 1;
    last = trade;
  }
  return count;
}

const sum = (trades: readonly TradeRecord[], read: (trade: TradeRecord) => number) =>
  trades.reduce((total, trade) => total + read(trade), 0);
const pnlOf = ({ realizedPnl }: TradeRecord) => realizedPnl;
const sharesOf = ({ absQuantity }: TradeRecord) => absQuantity;
const worthOf = ({ absQuantity, price, multiplier = 1 }: TradeRecord) =>
  absQuantity * Math.abs(price) * multiplier;

/**
 * Interactive Brokers counts the commission of an opening trade only in the P&L of the trades that
 * close its position. Returns the commissions that are in the trades' own P&L.
 */
function sumCountedCommissions(trades: readonly TradeRecord[]): number {
  const waiting = new Map<string, { shares: number; commission: number }>();
  let sum = 0;
  for (const trade of trades) {
    const { symbol, absQuantity, commission, realizedPnl } = trade;
    const opened = waiting.get(symbol) ?? { shares: 0, commission: 0 };
    if (isClosing(trade)) {
      const part = Math.min(1, ratio(absQuantity, opened.shares));
      sum += commission + opened.commission * part;
      opened.commission *= 1 - part;
      opened.shares *= 1 - part;
    } else if (realizedPnl === 0) {
      opened.commission += commission;
      opened.shares += absQuantity;
    } else {
      sum += commission;
    }
    waiting.set(symbol, opened);
  }
  return sum;
}

function aggregateTrades(trades: readonly TradeRecord[]): TradeAggregate {
  const { totals, closingTrades, bestTrade, worstTrade } = measureTrades(trades);
  const { netPnl, commissions, winningTrades, losingTrades, winRate, avgTradePnl } = totals;
  const closing = trades.filter(isClosing);
  const won = closing.filter((trade) => pnlOf(trade) > 0);
  const lost = closing.filter((trade) => pnlOf(trade) < 0);
  const loss = Math.abs(sum(lost, pnlOf));
  const riskPerShare = ratio(loss, sum(lost, sharesOf));
  const riskPerTrade = ratio(loss, closingTrades);
  const averagePositionSize = ratio(sum(closing, worthOf), closingTrades);
  return {
    netPnl,
    // Commissions are negative.
    grossPnl: netPnl - sumCountedCommissions(trades),
    commissions,
    trades: trades.length,
    aggregatedTrades: countDecisions(trades),
    closingTrades,
    winningTrades,
    losingTrades,
    winRate,
    avgWinner: ratio(sum(won, pnlOf), winningTrades),
    avgLoser: ratio(sum(lost, pnlOf), losingTrades),
    avgWinnerPerShare: ratio(sum(won, pnlOf), sum(won, sharesOf)),
    avgLoserPerShare: riskPerShare,
    avgTradePnl,
    riskPerTrade,
    riskPerShare,
    riskPercent: ratio(riskPerTrade, averagePositionSize) * 100,
    averagePositionSize,
    averagePositionShares: ratio(sum(closing, sharesOf), closingTrades),
    bestTrade,
    worstTrade,
  };
}

/** Formatted in the system's language. */
function nameMonth(month: string): string {
  return new Date(`${month}-01`).toLocaleDateString(undefined, {
    month: 'long',
    year: 'numeric',
    timeZone: 'UTC',
  });
}

/** Defaults to the newest month if the requested one has no trades. */
export async function reportMonth(
  loadTrades: (period: TradePeriod) => Promise<LocalTrades>,
  query: { month?: unknown },
) {
  const asked = /^\d{4}-\d{2}$/.exec(readText(query.month))?.[0] ?? NEWEST;
  let history = await loadTrades({ month: asked });
  const months = [...new Set(history.days.map((day) => day.slice(0, 7)))];
  if (history.trades.length === 0 && months.length > 0) {
    history = await loadTrades({ month: NEWEST });
  }
  const month = months.includes(asked) ? asked : (months[0] ?? null);
  const place = months.indexOf(month ?? '');
  return {
    updatedAt: history.updatedAt,
    month,
    monthLabel: month ? nameMonth(month) : 'No Data',
    availableMonths: months,
    previousMonth: months[place + 1] ?? null,
    nextMonth: months[place - 1] ?? null,
    totals: aggregateTrades(history.trades),
    daily: [...groupBy(history.trades, ({ tradeDate }) => tradeDate)].map(([date, ofDay]) => ({
      date,
      ...aggregateTrades(ofDay),
    })),
  };
}
