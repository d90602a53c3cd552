/** Compares what strategies are told and show with the fills that carry their signals. */
import type {
  PythonStrategyListReply,
  PythonStrategyMeta,
  StrategyActivityReply,
  StrategySignalListReply,
} from '../../../app/shared/python-strategies';
import type { Computer } from '../day/computer';
import type { Market } from '../market/market';
import type { DayClock } from '../world/clock';
import { divideShares, USER, type ClosedTrade } from './divide-shares';

interface Evidence {
  computer: Computer;
  clock: DayClock;
  market: Market;
  /** In the order in which they were activated. */
  strategies: readonly { id: string; symbol: string; ignoreOpenPosition: boolean }[];
}

const STRATEGIES = '/api/python-strategies';
/** Amounts are rounded to cents on the way. */
const TOLERANCE = 0.02;
/** Until each strategy has looked at its account. */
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
  const doubt = computer.broker === computer.ib ? sum(({ cost }) => cost * 0.01) : 0;
  const count = new Set(closed.map(({ orderId }) => orderId)).size;
  const pnl = sum((trade) => trade.pnl);
  const { trades: shown, totalPnl } = performance!;
  if (shown === count && Math.abs(totalPnl - pnl) < TOLERANCE + doubt) return [];
  return [`${id} shows ${shown} trades with ${totalPnl}, not ${count} with ${pnl.toFixed(2)}.`];
}

/**
 * IB forgets its fills overnight. Of several that came while the app was closed, only the sum can be
 * known, and of a split in the same night not even that.
 */
function isKnown(symbol: string, { computer, clock, market }: Evidence): boolean {
  if (computer.broker !== computer.ib) return true;
  const forgotten = computer.ib
    .listFills()
    .filter(
      (fill) =>
        fill.symbol === symbol && clock.countAwakeMs(fill.time, fill.time + LOOK_MS) < LOOK_MS,
    );
  const isSplit = market.splits.some((split) => split.symbol === symbol);
  return forgotten.length <= (isSplit ? 0 : 1);
}

export async function checkStrategies(evidence: Evidence): Promise<string[]> {
  const { computer, market } = evidence;
  const { broker, read } = computer;
  for (const { id } of evidence.strategies)
    await computer.letTimePass(computer.post(`${STRATEGIES}/${id}/run-once`, {}));
  const { signals } = await read<StrategySignalListReply>(`${STRATEGIES}/signals?limit=500`);
  const { strategies } = await read<PythonStrategyListReply>(STRATEGIES);
  const faults: string[] = [];
  for (const { id, symbol } of evidence.strategies) {
    if (!isKnown(symbol, evidence)) continue;
    const { trades, sharesOf } = divideShares(symbol, { broker, market, signals });
    const [own, free] = [sharesOf(id), sharesOf(USER)];
    // The first that was activated also holds the user's shares, unless it was told not to.
    const [heir] = evidence.strategies.filter(
      (one) => one.symbol === symbol && !one.ignoreOpenPosition,
    );
    const held = Math.trunc(heir?.id === id && own * free >= 0 ? own + free : own);
    const { activity } = await read<StrategyActivityReply>(`${STRATEGIES}/${id}/activity`);
    const told = Number([...activity.matchAll(/held=(-?\d+)|broker flat/g)].at(-1)?.[1] ?? 0);
    if (told !== held) faults.push(`${id} is told that it holds ${told} ${symbol}, not ${held}.`);
    const shown = strategies.find((one) => one.id === id)!;
    faults.push(...checkScoreboard(shown, trades, evidence));
  }
  return faults;
}
