import type { StrategySchedule } from '../../../shared/strategy-context';

/** The entry in a strategy's state that says it has acted on a trigger that day. */
export function triggerFlag(dateEt: string, key: string): string {
  return `__scheduleOnce:${dateEt}:${key}`;
}

/** Lets a strategy act once for each trigger and day. */
export function createScheduleHelpers(
  { currentTrigger, currentTriggerKey, dateEt }: StrategySchedule,
  state: Record<string, unknown>,
) {
  const hasFired = (key: string) => state[triggerFlag(dateEt, key)] === true;
  const mark = (key = currentTriggerKey) => {
    if (key) state[triggerFlag(dateEt, key)] = true;
  };
  return {
    currentTrigger: () => currentTrigger,
    isTrigger: (key: string) => currentTriggerKey === key,
    hasFired,
    mark,
    /** True the first time, in the window of this trigger only. */
    once(key = currentTriggerKey): boolean {
      if (!key || (currentTriggerKey && currentTriggerKey !== key) || hasFired(key)) return false;
      mark(key);
      return true;
    },
  };
}
