import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContext, StrategyTriggerMoment } from '../../../shared/strategy-context';
import type { LateRun } from '../../../shared/strategy-evaluations';
import { isCryptoPair } from '../../../shared/symbols';
import { regularCloseOn, sessionMinutes } from '../../../shared/trading-calendar';
import { positionOf } from '../orders/position';
import { isPriceCurrent } from '../price-age';
import { isLate } from './schedule';

/** A strategy that was to sell before the close mustn't send its order when the market has closed. */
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
 * Remembers which triggers of the day came while a strategy on a symbol waited for the history of its
 * bars, so that they run late. Those from before the app was started don't.
 */
export function createLateTriggers() {
  const ran = new Set<string>();
  const waiting = new Set<string>();
  let lateRun: LateRun | null = null;

  return {
    /** Notes the triggers that begin during a wait. */
    noteWait(started: readonly StrategyTriggerMoment[]): void {
      for (const trigger of started) {
        if (!isLate(trigger) && !ran.has(trigger.key)) waiting.add(trigger.key);
      }
    },

    noteRun(key: string): void {
      ran.add(key);
      waiting.delete(key);
      lateRun = null;
    },

    /**
     * Returns the keys of those that may run now. On an old price their orders would be refused. Where
     * a strategy that trades has no position, it could only enter, and would take the entry for done.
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
      const shown = due[0] ?? late.at(-1);
      if (shown) {
        lateRun = { dateEt: context.schedule.dateEt, at: shown.at, isMissed: due.length === 0 };
      } else if (!lateRun?.isMissed) {
        lateRun = null;
      }
      const now = Date.parse(context.runtime.generatedAt);
      return isPriceCurrent(context, now) ? due.map(({ key }) => key) : [];
    },

    /** What was missed is still told on the next morning. */
    getLateRun: () => lateRun,

    beginDay(): void {
      ran.clear();
      waiting.clear();
    },
  };
}
