import type { ClientStrategyPlan } from '../strategies';
import { conditionOf, type Condition } from '../strategies/conditions';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import { hasHeldSince, mayHaveHeld } from './moments';
import { isEntryHandled, isExitHandled } from './references';

/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * 60_000;

/** A strategy that is to trade under some condition does so, or somebody is told. */
export const checkRules: Check = (evidence) =>
  evidence.computer.strategies.ids.flatMap((id) => {
    const { computer, clock } = evidence;
    const [latest, earlier] = computer.strategies.list(id, clock.now - 2 * PERIOD_MS, clock.now);
    if (earlier || latest?.status !== 'active') return [];
    const rule = findDueRule(evidence, latest.plan, id);
    return rule
      ? [`${id} was to ${rule} ${latest.plan.symbol}. It didn't, and nobody is told.`]
      : [];
  });

function findDueRule(
  evidence: Evidence,
  strategy: ClientStrategyPlan,
  id: string,
): 'buy' | 'close' | null {
  if (strategy.kind !== 'rules') return null;
  const { symbol, entry, exits } = strategy;
  const since = evidence.clock.now - PERIOD_MS;
  const isDue = (condition: Condition, isRight: (held: number) => boolean) =>
    hasHeldSince(evidence, symbol, since, (moment) =>
      conditionOf(condition).holds(condition, moment),
    ) &&
    evidence.fills.every((fill) => fill.symbol !== symbol || fill.time < since) &&
    isRight(findHolding(symbol, since, evidence)?.quantity ?? 0);

  const dueExit = exits.find(({ when }) => isDue(when, (held) => held >= 1));
  if (dueExit) {
    const isDone = dueExit.part === 'half' && hasAskedToSell(evidence, { id, symbol });
    return isDone || isExitHandled(evidence, { id, symbol }, since) ? null : 'close';
  }
  if (!entry) return null;
  const held = findHolding(symbol, since, evidence)?.quantity ?? 0;
  const mayExit = exits.some(({ when }) =>
    mayHaveHeld(evidence, symbol, evidence.clock.now, (moment) =>
      conditionOf(when).holds(when, moment),
    ),
  );
  // Its code asks for an exit first.
  if (held > 0 && mayExit) return null;
  const price = evidence.market.latestPrice(symbol, since);
  const size = 'shares' in entry.size ? entry.size.shares : Math.floor(entry.size.cash / price);
  // With a part of a share, its code would go on to ask for an exit.
  const isWanted = isDue(
    entry.when,
    (held) => size > 0 && held < size * (entry.steps - 0.5) - 1 && (held <= 0 || held >= 1),
  );
  return isWanted && !isEntryHandled(evidence, { id, symbol }) ? 'buy' : null;
}

/** A half is sold once, and the code notes that it has asked, whatever became of it. */
function hasAskedToSell(
  evidence: Evidence,
  { id, symbol }: { id: string; symbol: string },
): boolean {
  const times = evidence.fills.filter((fill) => fill.symbol === symbol).map(({ time }) => time);
  const openedAt = times.findLast((time) => !findHolding(symbol, time - 1, evidence)) ?? 0;
  // There is nothing to sell then, and nothing to log.
  const wasPartOfShare = times.some(
    (time) => time > openedAt && (findHolding(symbol, time - 1, evidence)?.quantity ?? 0) < 1,
  );
  const hasLogged = evidence.computer
    .readExecutionLog()
    .some(
      ({ strategyId, payload, createdAt }) =>
        strategyId === id && payload?.intent === 'exit' && Date.parse(createdAt ?? '') >= openedAt,
    );
  return wasPartOfShare || hasLogged;
}
