import type { StrategySchedule } from '../../../shared/strategy-context';

/** Key in the strategy's state that marks a trigger as done for the day. */
export function triggerFlag(dateEt: string, key: string): string {
  return `__scheduleOnce:${dateEt}:${key}`;
}

/** Lets a strategy act once per trigger and day. */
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
    /** Returns true on the first call for a trigger, and only in its window. */
    once(key = currentTriggerKey): boolean {
      if (!key || (currentTriggerKey && currentTriggerKey !== key) || hasFired(key)) return false;
      mark(key);
      return true;
    },
  };
}
