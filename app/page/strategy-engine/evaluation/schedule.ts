import { MARKET_TIME_ZONE, parseClock } from '../../../shared/market-time';
import type {
  StrategyContext,
  StrategySchedule,
  StrategyTriggerMoment,
} from '../../../shared/strategy-context';
import { isCryptoPair } from '../../../shared/symbols';
import { isTradingDay } from '../../../shared/trading-calendar';
import { triggerFlag } from '../sdk/schedule-helpers';
import type { StrategyScheduleSpec, StrategyTrigger } from '../types';

/** A symbol and the time for which its context was built. */
type Moment = Pick<StrategyContext, 'symbol' | 'schedule'>;

function listOrNone<Item>(list: readonly Item[] | undefined): readonly Item[] {
  return Array.isArray(list) ? (list as readonly Item[]) : [];
}

function readSeconds(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : fallback;
}

/** Whether the window of a trigger has passed. */
export function isLate({ secondsSince, windowSeconds }: StrategyTriggerMoment): boolean {
  return secondsSince > windowSeconds;
}

/** Returns the times of valid triggers, as the strategy wrote them. */
export function listTriggerTimes(spec: StrategyScheduleSpec | undefined): string[] {
  return listOrNone(spec?.triggers)
    .filter(isTrigger)
    .map(({ at }) => at);
}

/** Returns the triggers of a day with their distance from a time, in seconds of that day. */
export function listTriggers(
  spec: StrategyScheduleSpec | undefined,
  seconds: number | null,
): StrategyTriggerMoment[] {
  const defaultWindow = readSeconds(spec?.defaultWindowSeconds, 30);
  return listOrNone(spec?.triggers)
    .filter(isTrigger)
    .map((trigger) => placeTrigger(trigger, seconds, defaultWindow));
}

/** Returns the keys of the triggers that are still to come at a time, in seconds of the day. */
export const listTriggersToCome = (
  spec: StrategyScheduleSpec | undefined,
  seconds: number | null,
): string[] =>
  listTriggers(spec, seconds)
    .filter(({ secondsSince }) => secondsSince < 0)
    .map(({ key }) => key);

/**
 * Returns today's triggers that have started and on which the strategy hasn't acted. Those of a
 * share never start on a weekend or holiday: "flat at 15:55" is about a session.
 */
export function listStartedTriggers(
  spec: StrategyScheduleSpec | undefined,
  { symbol, schedule: { dateEt, currentSecondsEt } }: Moment,
  state: Record<string, unknown>,
): StrategyTriggerMoment[] {
  if (!isCryptoPair(symbol) && !isTradingDay(dateEt)) return [];
  return listTriggers(spec, currentSecondsEt).filter(
    ({ key, secondsSince }) => key && secondsSince >= 0 && state[triggerFlag(dateEt, key)] !== true,
  );
}

/** Resolves whether a strategy runs now. Without triggers it always does. */
export function resolveStrategySchedule(
  spec: StrategyScheduleSpec | undefined,
  context: Moment,
  state: Record<string, unknown>,
  /** Triggers that may also run after their window. */
  lateKeys: readonly string[] = [],
): StrategySchedule {
  const now = context.schedule;
  if (!spec || listOrNone(spec.triggers).length === 0) return now;

  const currentTrigger =
    listStartedTriggers(spec, context, state).find(
      (trigger) => !isLate(trigger) || lateKeys.includes(trigger.key),
    ) ?? null;

  const activePhaseKey = spec.phaseStateKey || 'phase';
  const phase = state[activePhaseKey];
  const activePhase = typeof phase === 'string' ? phase : null;
  const isPhaseActive = activePhase !== null && listOrNone(spec.activePhases).includes(activePhase);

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
  return typeof trigger?.key === 'string' && typeof trigger.at === 'string';
}

function placeTrigger(
  trigger: StrategyTrigger,
  now: number | null,
  defaultWindow: number,
): StrategyTriggerMoment {
  const at = trigger.at.trim();
  const start = parseClock(at);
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
