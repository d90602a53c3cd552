import {
  etDateOf,
  etSecondsOfDay,
  etTimeOf,
  MARKET_TIME_ZONE,
  parseClock,
} from '../../../shared/market-time';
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

function readSeconds(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, value) : fallback;
}

/** Whether a strategy is to run at the moment of its context. */
export function resolveStrategySchedule(
  spec: StrategyScheduleSpec | undefined,
  context: StrategyContext,
  state: Record<string, unknown>,
): StrategySchedule {
  const { generatedAt } = context.runtime;
  const dateEt = etDateOf(generatedAt) ?? context.schedule.dateEt;
  const currentSecondsEt = etSecondsOfDay(generatedAt);
  const schedule: StrategySchedule = {
    ...context.schedule,
    dateEt,
    currentTimeEt: etTimeOf(generatedAt) ?? context.schedule.currentTimeEt,
    currentSecondsEt,
  };
  const triggers = listOrNone(spec?.triggers);
  if (!spec || triggers.length === 0) return schedule;

  const defaultWindow = readSeconds(spec.defaultWindowSeconds, 30);
  const currentTrigger =
    triggers
      .filter(isTrigger)
      .map((trigger) => placeTrigger(trigger, currentSecondsEt, defaultWindow))
      .find(
        ({ key, secondsSince, windowSeconds }) =>
          key && secondsSince >= 0 && secondsSince <= windowSeconds && !hasFired(key),
      ) ?? null;

  function hasFired(key: string): boolean {
    return state[triggerFlag(dateEt, key)] === true;
  }

  const activePhaseKey = spec.phaseStateKey || 'phase';
  const phase = state[activePhaseKey];
  const activePhase = typeof phase === 'string' ? phase : null;
  const isPhaseActive = activePhase !== null && listOrNone(spec.activePhases).includes(activePhase);

  let reason = 'waiting-for-schedule';
  if (currentTrigger) reason = `trigger:${currentTrigger.key}`;
  else if (isPhaseActive) reason = `active-phase:${activePhase}`;

  return {
    ...schedule,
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
    // Never a negative zero.
    secondsUntil: 0 - secondsSince,
  };
}
