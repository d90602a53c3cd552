import type { Check, Evidence } from '.';
import { timeOf } from '../day/times';
import type { FlatPlan } from '../people/client-strategies';
import { keepLedger } from './ledger';
import { isClosing } from './references';

const MINUTE_MS = 60_000;

/** A strategy that is to close a position at a set time does so, or somebody is told. */
export const checkSetTimes: Check = (evidence) => {
  const { strategies, happenings } = evidence.plan;
  // Another account may have been active at the time.
  if (happenings.some(({ kind }) => kind === 'person changes the broker')) return [];
  return strategies.flatMap((strategy, index) => {
    if (strategy.kind !== 'flat') return [];
    const { symbol, minute } = strategy;
    const time = timeOf(evidence.plan, minute * 60);
    // Strategies run in open windows only.
    const hasWindow = evidence.computer.windows.some(
      ({ openedAt }) => openedAt < time - MINUTE_MS && evidence.clock.now > time + 3 * MINUTE_MS,
    );
    if (!hasWindow || !wasHeld(evidence, strategy, time)) return [];
    const id = `s${index + 1}`;
    return isHandled(evidence, id, symbol)
      ? []
      : [`${id} was to close ${symbol} in minute ${minute}. It didn't, and nobody is told.`];
  });
};

/** Whether there was a position from a minute before the time until the end. */
function wasHeld({ fills }: Evidence, { symbol }: FlatPlan, time: number): boolean {
  const before = fills.filter((fill) => fill.time < time - MINUTE_MS);
  const since = fills.filter((fill) => fill.symbol === symbol && !before.includes(fill));
  const held = keepLedger(0, before).holdings.get(symbol)?.quantity ?? 0;
  return held > 0 && since.length === 0;
}

const isHandled = (evidence: Evidence, id: string, symbol: string) =>
  isClosing(evidence, symbol) ||
  evidence.computer.windows.some(
    (window) =>
      window.listRuns().some(({ strategy, lateRun }) => strategy.id === id && lateRun !== null) ||
      [...window.listRecords(), ...window.listFailures()].some(
        ({ strategyId }) => strategyId === id,
      ),
  );
