import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContext, StrategyTriggerMoment } from '../../../shared/strategy-context';
import type { LateRun } from '../../../shared/strategy-evaluations';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import { positionOf } from '../orders/position';
import { isPriceCurrent } from '../price-age';
import { isLate } from './schedule';

/**
 * Whether the session has closed since the trigger. An order that was meant to be sent before the
 * close must not be sent afterwards.
 */
function isSessionOver(
  { secondsSince }: StrategyTriggerMoment,
  { symbol, schedule: { dateEt, currentSecondsEt } }: StrategyContext,
): boolean {
  if (currentSecondsEt === null || isCryptoPair(symbol)) return false;
  const minutes = currentSecondsEt / 60;
  const start = minutes - secondsSince / 60;
  return [regularCloseOn(dateEt), sessionMinutes.extendedClose].some(
    (close) => start < close && minutes >= close,
  );
}

/**
 * Tracks the triggers of the day that started while a strategy waited for the history of its bars
 * on a symbol, so that they run late. Those from before the app was started never run.
 */
export function createLateTriggers() {
  const ran = new Set<string>();
  const waiting = new Set<string>();
  let lateRun: LateRun | null = null;

  return {
    /** Records the triggers that start during a wait. */
    recordWait(started: readonly StrategyTriggerMoment[]): void {
      for (const trigger of started) {
        if (!isLate(trigger) && !ran.has(trigger.key)) waiting.add(trigger.key);
      }
    },

    recordRun(key: string): void {
      ran.add(key);
      waiting.delete(key);
      lateRun = null;
    },

    /**
     * Returns the keys of the triggers that may run now. None run on an old price, because their
     * orders would be refused. A strategy that trades doesn't run without a position: it could only
     * enter, and would consider the entry done.
     */
    list(
      started: readonly StrategyTriggerMoment[],
      { definition }: ClientStrategyDocument,
      context: StrategyContext,
    ): string[] {
      const trades = definition !== undefined && definition.executionMode !== 'alert';
      const isNeeded = !trades || positionOf(context) !== 0;
      const late = started.filter(
        (trigger) => isNeeded && isLate(trigger) && waiting.has(trigger.key),
      );
      const due = late.filter((trigger) => !isSessionOver(trigger, context));
      const reported = due[0] ?? late.at(-1);
      if (reported) {
        lateRun = { dateEt: context.schedule.dateEt, at: reported.at, isMissed: due.length === 0 };
      } else if (!lateRun?.isMissed) {
        lateRun = null;
      }
      const now = Date.parse(context.runtime.generatedAt);
      return isPriceCurrent(context, now) ? due.map(({ key }) => key) : [];
    },

    /** A missed trigger is still reported on the next morning. */
    getLateRun: () => lateRun,

    startNewDay(): void {
      ran.clear();
      waiting.clear();
    },
  };
}
