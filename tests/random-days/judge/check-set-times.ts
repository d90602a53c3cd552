import type { Check, Evidence } from '.';
import { timeOf } from '../day/times';
import { sidesOf } from '../strategies';
import { isExitHandled } from './handled-orders';
import { countHeld } from './moments';
import { NEWS_MS } from './references';

const MINUTE_MS = 60_000;

/** A strategy that is to close a position at a set time does so, or somebody is told. */
export const checkSetTimes: Check = (evidence) => {
  // Another account may have been active at the time.
  if (evidence.computer.listChosen().length > 1) return [];
  return evidence.plan.strategies.flatMap((strategy, index) => {
    if (strategy.kind !== 'flat') return [];
    const { symbol, minute } = strategy;
    const time = timeOf(evidence.plan, minute * 60);
    // Strategies run in open windows only.
    const hasWindow = evidence.computer.windows.some(
      ({ openedAt }) => openedAt < time - MINUTE_MS && evidence.clock.now > time + 3 * MINUTE_MS,
    );
    if (!hasWindow || !isStillHeld(evidence, symbol, time)) return [];
    const id = `s${index + 1}`;
    const versions = evidence.computer.strategies.list(id, time - MINUTE_MS, evidence.clock.now);
    if (versions.some(({ status }) => status !== 'active')) return [];
    return isExitHandled(evidence, { id, symbol }, time) || isReportedLate(evidence, id)
      ? []
      : [`${id} was to close ${symbol} in minute ${minute}. It didn't, and nobody is told.`];
  });
};

/** Whether windows knew the position of that time, and some of its shares were never closed. */
function isStillHeld(evidence: Evidence, symbol: string, time: number): boolean {
  const { fills, plan, clock } = evidence;
  const own = fills.filter((fill) => fill.symbol === symbol);
  if (own.some((fill) => fill.time <= time && clock.countAwakeMs(fill.time, time) < NEWS_MS))
    return false;
  const closed = own
    .filter((fill) => fill.time > time && fill.side === sidesOf[plan.direction][1])
    .reduce((sum, { quantity }) => sum + quantity, 0);
  return countHeld(evidence, symbol, time) - closed >= 1;
}

/** It was missed, or waits for a price, perhaps until the next session. */
const isReportedLate = ({ computer }: Evidence, id: string) =>
  computer.windows.some((window) =>
    window.listRuns().some(({ strategy, lateRun }) => strategy.id === id && lateRun),
  );
