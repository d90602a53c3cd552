import { groupBy } from '../shared/group-by';
import { round } from '../shared/numbers';
import type {
  ClientStrategyPerformance,
  StrategyExecutionLogEntry,
} from '../shared/strategy-executions';

type Entry = StrategyExecutionLogEntry;
type Trade = ClientStrategyPerformance['trades'][number];

const toCents = (value: number) => round(value, 2);

const roundOrNull = (value: number | null) => (value === null ? null : toCents(value));

const sumOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0);

const meanOf = (values: number[]) => (values.length > 0 ? sumOf(values) / values.length : null);

function toTrade(entry: Entry, pnl: number): Trade {
  const { payload, symbol = '', createdAt = '', closedAt = null, exitPrice = null } = entry;
  return {
    pnl,
    symbol,
    side: payload?.side ?? null,
    createdAt,
    closedAt,
    entryPrice: payload?.capturedPrice ?? payload?.limitPrice ?? null,
    exitPrice,
    quantity: payload?.quantity ?? 0,
  };
}

/** Returns one trade per execution, which has a log line for each of its statuses. */
function listTrades(entries: Entry[]): Trade[] {
  const trades = new Map<unknown, Trade>();
  for (const entry of entries) {
    if (entry.pnl != null) trades.set(entry.id ?? entry, toTrade(entry, entry.pnl));
  }
  return [...trades.values()];
}

/** The mean P&L per trade divided by its standard deviation. */
function sharpeRatioOf(results: number[]): number | null {
  const mean = meanOf(results);
  if (mean === null || results.length < 2) return null;
  const variance = sumOf(results.map((pnl) => (pnl - mean) ** 2)) / (results.length - 1);
  return variance > 0 ? mean / Math.sqrt(variance) : null;
}

function summarizeTrades(trades: Trade[]) {
  const results = trades.map(({ pnl }) => pnl);
  const wins = results.filter((pnl) => pnl > 0);
  const losses = results.filter((pnl) => pnl < 0).map(Math.abs);
  const [grossProfit, grossLoss] = [sumOf(wins), sumOf(losses)];
  return {
    closedTrades: trades.length,
    wins: wins.length,
    losses: losses.length,
    winRate: trades.length > 0 ? wins.length / trades.length : null,
    totalPnl: toCents(sumOf(results)),
    grossProfit: toCents(grossProfit),
    grossLoss: toCents(grossLoss),
    avgWin: roundOrNull(meanOf(wins)),
    avgLoss: roundOrNull(meanOf(losses)),
    profitFactor: grossLoss > 0 ? toCents(grossProfit / grossLoss) : null,
    sharpeRatio: roundOrNull(sharpeRatioOf(results)),
    expectancy: roundOrNull(meanOf(results)),
    trades,
  };
}

function summarize(strategyId: string, entries: Entry[]): ClientStrategyPerformance {
  const signals = entries.filter(isSignal);
  const count = (status: Entry['status']) =>
    signals.filter((entry) => entry.status === status).length;
  const [liveSubmitted, paperSubmitted] = [count('live_submitted'), count('paper_submitted')];
  const times = signals.flatMap(({ createdAt }) => createdAt ?? []).sort();
  return {
    strategyId,
    strategyName: entries[0]?.strategyName || strategyId,
    totalSignals: signals.length,
    submitted: liveSubmitted + paperSubmitted,
    liveSubmitted,
    paperSubmitted,
    rejected: count('rejected'),
    errors: count('error'),
    symbols: [...new Set(entries.flatMap(({ symbol }) => symbol ?? []))],
    firstSignal: times[0] ?? null,
    lastSignal: times.at(-1) ?? null,
    ...summarizeTrades(listTrades(entries)),
  };
}

/** A pending order has a `submitting` line of its own, followed by the line of its outcome. */
export function isSignal({ status }: Entry): boolean {
  return status !== 'submitting';
}

/** Returns the performance of each strategy, or of one, those with the most signals first. */
export function aggregatePerformance(
  entries: Entry[],
  strategyId?: string,
): ClientStrategyPerformance[] {
  const counted = entries.filter(
    (entry) =>
      (!strategyId || entry.strategyId === strategyId) && (isSignal(entry) || entry.pnl != null),
  );
  return [...groupBy(counted, (entry) => entry.strategyId)]
    .map(([id, ofStrategy]) => summarize(id, ofStrategy))
    .sort((first, second) => second.totalSignals - first.totalSignals);
}
