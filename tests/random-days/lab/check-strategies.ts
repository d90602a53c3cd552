/** Compares what strategies are told and show with the fills that carry their signals. */
import type {
  PythonStrategyListReply,
  PythonStrategyMeta,
  StrategyActivityReply,
  StrategySignalListReply,
} from '../../../app/shared/python-strategies';
import { addDays } from '../../../app/shared/calendar-dates';
import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import { LAB_PATH, type Computer } from '../day/computer';
import type { Market } from '../market/market';
import type { DayClock } from '../world/clock';
import { divideShares, USER, type ClosedTrade } from './divide-shares';

export interface LabStrategy {
  id: string;
  symbol: string;
  ignoreOpenPosition: boolean;
  /** When it was active. */
  runs: { from: number; until: number }[];
}

interface Evidence {
  computer: Computer;
  clock: DayClock;
  market: Market;
  /** All are active in the end. */
  strategies: readonly LabStrategy[];
}

/** Amounts are rounded to cents on the way. */
const TOLERANCE = 0.02;
/** For each share: brokers round the average prices of its entry and its exit to four digits. */
const PRICE_TOLERANCE = 0.0001;
/** Until an active strategy has looked at its account. */
const LOOK_MS = 60_000;

/** Makes a strategy log what it is told about its position. */
export const reportingPosition = (code: string) => `${code}
decide = evaluate
def evaluate(bars, position, params):
    held = position["quantity"] * (-1 if position["side"] == "short" else 1)
    return {**(decide(bars, position, params) or {"action": "hold"}), "debug": {"held": held}}
`;

function checkScoreboard(
  { id, performance, deployment }: PythonStrategyMeta,
  trades: ClosedTrade[],
  { computer }: Evidence,
): string[] {
  const since = Date.parse(deployment!.updatedAt);
  const closed = trades.filter(({ owner, closedAt }) => owner === id && closedAt > since);
  const sum = (read: (trade: ClosedTrade) => number) =>
    closed.reduce((total, trade) => total + read(trade), 0);
  // Of a fill that IB has forgotten, only the order's price is known.
  const forgotten = computer.broker === computer.ib ? sum(({ cost }) => cost * 0.01) : 0;
  const tolerance = TOLERANCE + sum(({ quantity }) => quantity * PRICE_TOLERANCE) + forgotten;
  const count = new Set(closed.map(({ orderId }) => orderId)).size;
  const pnl = sum((trade) => trade.pnl);
  const { trades: shown, totalPnl } = performance!;
  if (shown === count && Math.abs(totalPnl - pnl) < tolerance) return [];
  return [`${id} shows ${shown} trades with ${totalPnl}, not ${count} with ${pnl.toFixed(2)}.`];
}

/**
 * IB forgets its fills overnight. Of several that no strategy has looked at, only the sum can be
 * known, and of a split in the same night not even that.
 */
function isKnown(symbol: string, { computer, clock, market, strategies }: Evidence): boolean {
  if (computer.broker !== computer.ib) return true;
  const runs = strategies.filter((one) => one.symbol === symbol).flatMap((one) => one.runs);
  const forgotten = computer.ib.listFills().filter((fill) => {
    const midnight = etToInstant(addDays(etDateOf(fill.time)!, 1))!;
    const isSeen = runs.some(({ from, until }) => {
      const [start, end] = [Math.max(from, fill.time), Math.min(until, midnight)];
      return start < end && clock.countAwakeMs(start, end) >= LOOK_MS;
    });
    return fill.symbol === symbol && !isSeen;
  });
  const isSplit = market.splits.some((split) => split.symbol === symbol);
  return forgotten.length <= (isSplit ? 0 : 1);
}

export async function checkStrategies(evidence: Evidence): Promise<string[]> {
  const { computer, market } = evidence;
  const { broker, read } = computer;
  for (const { id } of evidence.strategies)
    await computer.letTimePass(computer.post(`${LAB_PATH}/${id}/run-once`, {}));
  const { signals } = await read<StrategySignalListReply>(`${LAB_PATH}/signals?limit=500`);
  const { strategies } = await read<PythonStrategyListReply>(LAB_PATH);
  const faults: string[] = [];
  for (const { id, symbol } of evidence.strategies) {
    if (!isKnown(symbol, evidence)) continue;
    const { trades, sharesOf } = divideShares(symbol, { broker, market, signals });
    const [own, free] = [sharesOf(id), sharesOf(USER)];
    // The first that was activated also holds the user's shares, unless it was told not to.
    const [heir] = evidence.strategies
      .filter((one) => one.symbol === symbol && !one.ignoreOpenPosition)
      .toSorted((first, next) => first.runs.at(-1)!.from - next.runs.at(-1)!.from);
    const held = Math.trunc(heir?.id === id && own * free >= 0 ? own + free : own);
    const { activity } = await read<StrategyActivityReply>(`${LAB_PATH}/${id}/activity`);
    const told = Number([...activity.matchAll(/held=(-?\d+)|broker flat/g)].at(-1)?.[1] ?? 0);
    if (told !== held) faults.push(`${id} is told that it holds ${told} ${symbol}, not ${held}.`);
    const shown = strategies.find((one) => one.id === id)!;
    faults.push(...checkScoreboard(shown, trades, evidence));
  }
  return faults;
}
