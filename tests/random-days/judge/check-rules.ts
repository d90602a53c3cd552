import { SYMBOLS } from '../day/symbols';
import { isFollowing, type ClientStrategyPlan } from '../strategies';
import { conditionOf, type Condition } from '../strategies/conditions';
import type { Check, Evidence } from '.';
import { isEntryHandled, isEntryOpen, isExitHandled } from './handled-orders';
import { findHolding } from './ledger';
import { countHeld, hasHeldSince, mayHaveHeld } from './moments';

/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * 60_000;

/** A strategy that is to trade under some condition does so, or somebody is told. */
export const checkRules: Check = (evidence) =>
  evidence.computer.strategies.ids.flatMap((id) => {
    const { computer, clock } = evidence;
    const [latest, earlier] = computer.strategies.list(id, clock.now - 2 * PERIOD_MS, clock.now);
    if (earlier || latest?.status !== 'active') return [];
    const { plan } = latest;
    const selections = computer.person.listSelections(clock.now - PERIOD_MS, clock.now);
    const symbols = isFollowing(plan)
      ? SYMBOLS.filter((symbol) => selections.some((list) => list.every((one) => one === symbol)))
      : [plan.symbol];
    return symbols.flatMap((symbol) => {
      const rule = findDueRule(evidence, { ...plan, symbol }, id);
      return rule ? [`${id} was to ${rule} ${symbol}. It didn't, and nobody is told.`] : [];
    });
  });

function findDueRule(
  evidence: Evidence,
  strategy: ClientStrategyPlan,
  id: string,
): 'enter' | 'close' | 'wait no longer for' | null {
  if (strategy.kind !== 'rules') return null;
  const { symbol, entry, exits } = strategy;
  const { fills, market, clock, plan } = evidence;
  const since = clock.now - PERIOD_MS;
  if (fills.some((fill) => fill.symbol === symbol && fill.time >= since)) return null;
  const held = countHeld(evidence, symbol, since);
  const hasBeen = (isTrue: boolean, condition: Condition) =>
    hasHeldSince(
      evidence,
      symbol,
      since,
      (moment) => conditionOf(condition).holds(condition, moment) === isTrue,
    );

  const dueExit = held >= 1 && exits.find(({ when }) => hasBeen(true, when));
  if (dueExit) {
    const isDone = dueExit.part === 'half' && hasAskedToClose(evidence, { id, symbol });
    return isDone || isExitHandled(evidence, { id, symbol }, since) ? null : 'close';
  }
  const mayExit = exits.some(({ when }) =>
    mayHaveHeld(evidence, symbol, clock.now, (moment) => conditionOf(when).holds(when, moment)),
  );
  // Its code asks for an exit first.
  if (!entry || (held > 0 && mayExit)) return null;
  if (hasBeen(false, entry.when))
    return isEntryOpen(evidence, { id, symbol }) ? 'wait no longer for' : null;
  const price = market.latestPrice(symbol, since);
  const size = 'shares' in entry.size ? entry.size.shares : Math.floor(entry.size.cash / price);
  // With a part of a share, its code would go on to ask for an exit.
  const mayEnter = held === 0 || (plan.direction === 'long' && (held < 0 || held >= 1));
  const isWanted =
    size > 0 && mayEnter && held < size * (entry.steps - 0.5) - 1 && hasBeen(true, entry.when);
  return isWanted && !isEntryHandled(evidence, { id, symbol }) ? 'enter' : null;
}

/** A half is closed once, and the code notes that it has asked, whatever became of it. */
function hasAskedToClose(
  evidence: Evidence,
  { id, symbol }: { id: string; symbol: string },
): boolean {
  const times = evidence.fills.filter((fill) => fill.symbol === symbol).map(({ time }) => time);
  const openedAt = times.findLast((time) => !findHolding(symbol, time - 1, evidence)) ?? 0;
  // There is nothing to close then, and nothing to log.
  const wasPartOfShare = times.some(
    (time) => time > openedAt && countHeld(evidence, symbol, time - 1) < 1,
  );
  const hasLogged = evidence.computer
    .readExecutionLog()
    .some(
      ({ strategyId, payload, createdAt }) =>
        strategyId === id && payload?.intent === 'exit' && Date.parse(createdAt ?? '') >= openedAt,
    );
  return wasPartOfShare || hasLogged;
}
