/**
 * A strategy's set times. One that has come is due until the strategy has run at it, or the session ends.
 * Then it is missed until the same time of the next day.
 */
import { addDays } from '../../../shared/calendar-dates';
import { etToInstant, parseClock } from '../../../shared/market-time';
import type { StrategyContext, StrategyTriggerMoment } from '../../../shared/strategy-context';
import { isCryptoPair } from '../../../shared/symbols';
import { hasSessionClosed, isTradingDay, latestTradingDay } from '../../../shared/trading-calendar';
import type { SavedState, SetTimes, State } from '../memory/saved-state';
import { triggerFlag } from '../sdk/schedule-helpers';
import type { StrategyScheduleSpec } from '../types';
import { placeBeforeClose } from './before-close';
import { isLate, listTriggers } from './schedule';

/** The last time at which a trigger has come, today or on the trading day before. */
export interface SetTime {
  /**
   * Its time in seconds, with the number of others at the same one before it. An edit may rename its key, or
   * write its time in another way.
   */
  name: string;
  dateEt: string;
  trigger: StrategyTriggerMoment;
  /** Milliseconds since 1970. */
  startsAt: number;
  /** The last moment of its window, on the same day. */
  endsAt: number;
}

/** An edit that sets a time further back than this is meant for the next day. */
const MAX_EDIT_MS = 600_000;

const DAY_SECONDS = 86_400;

const startOfNextDay = (dateEt: string) => etToInstant(addDays(dateEt, 1))!;

export function listSetTimes(
  spec: StrategyScheduleSpec | undefined,
  { symbol, schedule: { dateEt: today, currentSecondsEt } }: StrategyContext,
  canTrade: boolean,
): SetTime[] {
  const written = listTriggers(spec, null);
  if (written.length === 0) return [];
  const isPair = isCryptoPair(symbol);
  const yesterday = addDays(today, -1);
  const days = [today, isPair ? yesterday : latestTradingDay(yesterday)]
    // "Flat at 15:55" is about a session.
    .filter((dateEt) => isPair || isTradingDay(dateEt))
    .map((dateEt) => {
      const seconds = dateEt === today ? currentSecondsEt : DAY_SECONDS;
      const placed = placeBeforeClose(spec, { symbol, dateEt, canTrade });
      return { dateEt, triggers: listTriggers(placed, seconds) };
    });
  const clocks = written.map(({ at }) => parseClock(at));
  return clocks.flatMap((clock, index) => {
    const day = days.find(({ triggers }) => triggers[index]!.secondsSince >= 0);
    if (!day) return [];
    const { dateEt, triggers } = day;
    const trigger = triggers[index]!;
    const startsAt = etToInstant(dateEt, trigger.at)!;
    const endsAt = Math.min(
      startsAt + trigger.windowSeconds * 1000 + 999,
      startOfNextDay(dateEt) - 1,
    );
    const before = clocks.slice(0, index).filter((one) => one === clock);
    return [{ name: `${clock} ${before.length}`, dateEt, trigger, startsAt, endsAt }];
  });
}

/**
 * Returns from when on each set time counts. What has passed doesn't while there was nothing to exit, or
 * during a pause. An edit may move a time a little back.
 */
export function followSetTimes(
  setTimes: readonly SetTime[],
  { setTimes: known, stop }: SavedState,
  { now, since, canExit }: { now: number; since: number; canExit: boolean },
): SetTimes | undefined {
  const found = setTimes.map(({ name, startsAt, endsAt }): [string, number] => {
    // An edit may add one at the same time, also before the others.
    const first = setTimes.find((one) => one.startsAt === startsAt)!.name;
    const from = known?.[name] ?? known?.[first] ?? (known ? now - MAX_EDIT_MS : since);
    const wasStopped = stop && startsAt >= stop.from && startsAt <= (stop.until ?? now);
    const isSkipped = !canExit || wasStopped;
    return [name, isSkipped && from <= endsAt && endsAt < now ? now : from];
  });
  const isSame = found.every(([name, from]) => known?.[name] === from);
  return isSame ? known : { ...known, ...Object.fromEntries(found) };
}

/** Returns the set times that have come, and at which the strategy hasn't run yet. */
export const listOpen = (
  setTimes: readonly SetTime[],
  { setTimes: known }: SavedState,
  since: number,
): SetTime[] => setTimes.filter(({ name, endsAt }) => endsAt >= (known?.[name] ?? since));

/** Whether it is too late to run at a set time that has come: its session has ended. */
export function isMissed(
  { dateEt, trigger }: SetTime,
  { symbol, schedule: { dateEt: today, currentSecondsEt } }: StrategyContext,
): boolean {
  if (dateEt !== today) return true;
  if (!isLate(trigger) || isCryptoPair(symbol)) return false;
  const minutes = (currentSecondsEt ?? 0) / 60;
  return hasSessionClosed(dateEt, minutes - trigger.secondsSince / 60, minutes);
}

/** At a set time that is still to be run, its flag comes from another one with the same key. */
export function forgetFlag(
  state: State,
  dateEt: string,
  trigger: StrategyTriggerMoment | null,
): State {
  const flag = trigger && triggerFlag(dateEt, trigger.key);
  return Object.fromEntries(Object.entries(state).filter(([key]) => key !== flag));
}

/**
 * Returns which set times a run ends for today: its own, and those that its code has marked as done. A time
 * with the same key is another one.
 */
export function endSetTimes(
  setTimes: readonly SetTime[],
  current: SetTime | undefined,
  { dateEt }: StrategyContext['schedule'],
  changedKeys: readonly string[],
): SetTimes {
  const tomorrow = startOfNextDay(dateEt);
  const ended = setTimes.filter(
    (one) =>
      one === current ||
      (one.trigger.key !== current?.trigger.key &&
        changedKeys.includes(triggerFlag(dateEt, one.trigger.key))),
  );
  return Object.fromEntries(ended.map(({ name }) => [name, tomorrow]));
}
