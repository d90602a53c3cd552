/*
 * Turns a day's plan into the lists of moves, halts, feed faults and splits that a market follows.
 * A split is added here, and each kind of happening adds its own entries through its `plan`, if it
 * has one.
 */
import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import type { DayPlan } from '../day/plan';
import { startOf, STRETCH_SECONDS, stretchOf, timeOf } from '../day/times';
import { typeOf } from '../happenings';
import type { MarketEvents } from '../happenings/happening';

/** What the day's plan says about prices and their feed. All periods end before a night. */
export function toMarketEvents(plan: DayPlan): MarketEvents {
  const events: MarketEvents = { moves: [], halts: [], feedFaults: [], splits: [] };
  if (plan.night?.split) {
    const at = etToInstant(etDateOf(startOf(plan, 1))!)!;
    events.splits.push({ ...plan.night.split, at });
  }
  for (const happening of plan.happenings) {
    const { second } = happening;
    const seconds = 'seconds' in happening ? happening.seconds : 0;
    // The end of the stretch in which the happening begins caps its period, however long it was
    // meant to last.
    const lastSecond = (stretchOf(second) + 1) * STRETCH_SECONDS;
    const period = {
      from: timeOf(plan, second),
      to: timeOf(plan, Math.min(lastSecond, second + seconds)),
    };
    typeOf(happening).plan?.(events, happening, period);
  }
  return events;
}
