/*
 * Places a strategy's triggers on the clock of a day, and decides from them and from the
 * strategy's phase whether it runs now. Malformed triggers are dropped first, the others get their
 * distance from the current second, and the first open one without a flag becomes the reason to
 * run. Flags and phase are only read from the state here, so whoever runs the strategy has to see
 * to it that they are set.
 */
import { MARKET_TIME_ZONE, parseClock } from '../../../shared/market-time';
import type {
  StrategyContext,
  StrategySchedule,
  StrategyTriggerMoment,
} from '../../../shared/strategy-context';
import { triggerFlag } from '../sdk/schedule-helpers';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

function listOrNone<Item>(list: readonly Item[] | undefined): readonly Item[] {
  return Array.isArray(list) ? (list as readonly Item[]) : [];
}

/**
 * A negative number becomes 0. NaN, Infinity and text such as '60' give the fallback.
 */
function readSeconds(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : fallback;
}

/** Whether the window of a trigger has passed. */
export function isLate({ secondsSince, windowSeconds }: StrategyTriggerMoment): boolean {
  // The comparison is strict, so a trigger is still in time at exactly `windowSeconds`. One that
  // hasn't come yet has negative `secondsSince` and isn't late either, which is why callers check
  // the sign as well.
  return secondsSince > windowSeconds;
}

/** Returns the triggers of a day with their distance from a time, in seconds of that day. */
export function listTriggers(
  spec: StrategyScheduleSpec | undefined,
  seconds: number | null,
): StrategyTriggerMoment[] {
  const defaultWindow = readSeconds(spec?.defaultWindowSeconds, 30);
  // The filter must come first, since placing a trigger trims its key and time. It doesn't look at
  // `seconds`, so two calls with the same triggers give lists that match index by index, as
  // listSetTimes needs.
  return listOrNone(spec?.triggers)
    .filter(isTrigger)
    .map((trigger) => placeTrigger(trigger, seconds, defaultWindow));
}

/** Returns the first trigger whose window is open, and at which the strategy hasn't acted. */
function findOpenTrigger(
  spec: StrategyScheduleSpec,
  { dateEt, currentSecondsEt }: StrategySchedule,
  state: Record<string, unknown>,
): StrategyTriggerMoment | null {
  const triggers = listTriggers(spec, currentSecondsEt);
  return (
    triggers.find(
      (trigger) =>
        trigger.secondsSince >= 0 &&
        !isLate(trigger) &&
        state[triggerFlag(dateEt, trigger.key)] !== true,
    ) ?? null
  );
}

/** Resolves whether a strategy runs now. Without triggers it always does. `trigger` is what it runs for. */
export function resolveStrategySchedule(
  spec: StrategyScheduleSpec | undefined,
  { schedule: now }: Pick<StrategyContext, 'schedule'>,
  state: Record<string, unknown>,
  trigger?: StrategyTriggerMoment | null,
): StrategySchedule {
  // Entries are counted before malformed ones are dropped. A list with nothing but malformed
  // entries still makes the strategy scheduled, and it then waits unless a phase is active.
  if (!spec || listOrNone(spec.triggers).length === 0) return now;
  // Undefined leaves the choice to the state and the clock. Null is a choice of its own: no
  // trigger, even if a window is open.
  const currentTrigger = trigger === undefined ? findOpenTrigger(spec, now, state) : trigger;

  const activePhaseKey = spec.phaseStateKey || 'phase';
  const phase = state[activePhaseKey];
  const activePhase = typeof phase === 'string' ? phase : null;
  const isPhaseActive = activePhase !== null && listOrNone(spec.activePhases).includes(activePhase);

  // A trigger takes precedence over an active phase in the reason, though either is enough to run.
  let reason = 'waiting-for-schedule';
  if (currentTrigger) reason = `trigger:${currentTrigger.key}`;
  else if (isPhaseActive) reason = `active-phase:${activePhase}`;

  return {
    ...now,
    mode: 'scheduled',
    timezone: spec.timezone || MARKET_TIME_ZONE,
    currentTrigger,
    currentTriggerKey: currentTrigger?.key ?? null,
    isTriggerWindow: currentTrigger !== null,
    activePhase,
    activePhaseKey,
    shouldEvaluate: currentTrigger !== null || isPhaseActive,
    reason,
  };
}

function isTrigger(trigger: StrategyTrigger | null): trigger is StrategyTrigger {
  // A time only has to be text here. One that can't be read as a clock time passes, and is placed
  // so that it never comes.
  return (
    typeof trigger?.key === 'string' && trigger.key.trim() !== '' && typeof trigger.at === 'string'
  );
}

function placeTrigger(
  trigger: StrategyTrigger,
  now: number | null,
  defaultWindow: number,
): StrategyTriggerMoment {
  const at = trigger.at.trim();
  const start = parseClock(at);
  // At 09:30:45 (second 34,245) a trigger of 9:30:30 (second 34,230) gives 15. Without a current
  // time or a readable start, -Infinity keeps it below 0 at any time, so it neither opens nor
  // counts as late.
  const secondsSince = now === null || start === null ? -Infinity : now - start;
  return {
    ...trigger,
    key: trigger.key.trim(),
    at,
    windowSeconds: readSeconds(trigger.windowSeconds, defaultWindow),
    secondsSince,
    // Avoids -0.
    secondsUntil: 0 - secondsSince,
  };
}
