import type {
  StrategyContext,
  StrategySchedule,
  StrategyTriggerMoment,
} from '../../../shared/strategy-context';
import type { LateRun, StrategyEvaluationReport } from '../../../shared/strategy-evaluations';
import { isCryptoPair } from '../../../shared/symbols';
import { hasSessionClosed } from '../../../shared/trading-calendar';
import type { findHolding } from '../memory/holding';
import type { CheckedAt } from '../memory/saved-state';
import { isPriceCurrent } from '../price-age';
import type { StrategyScheduleSpec } from '../types';
import { isLate, listStartedTriggers, listTriggersToCome, listTriggerTimes } from './schedule';
import type { AccountGap } from './waits';

/** Whether the session has closed since the trigger. */
function isSessionOver(
  { secondsSince }: StrategyTriggerMoment,
  { symbol, schedule: { dateEt, currentSecondsEt } }: StrategyContext,
): boolean {
  if (currentSecondsEt === null || isCryptoPair(symbol)) return false;
  const minutes = currentSecondsEt / 60;
  return hasSessionClosed(dateEt, minutes - secondsSince / 60, minutes);
}

/** A strategy's triggers on a symbol, now. */
export interface TriggerCheck {
  /** Null if it has nothing to exit or to cancel. */
  holding: ReturnType<typeof findHolding>;
  context: StrategyContext;
  spec: StrategyScheduleSpec | undefined;
  started: readonly StrategyTriggerMoment[];
  /** Why its account can't be traded. */
  accountGap: AccountGap | null;
}

/** What the last evaluation knew. */
interface Check extends Pick<TriggerCheck, 'spec' | 'accountGap'> {
  dateEt: string;
  /** Of the ET day. */
  seconds: number;
  /** Without a position, a strategy that trades has nothing to exit. */
  couldAct: boolean;
}

/**
 * Of a trigger that has started today. One that waits may run late: it lacked the account or prices, or
 * the computer had no time for it.
 */
type TriggerState = 'ran' | 'failed' | 'waitsForData' | 'waitsForTime';

/** An edit may move a trigger that has run already. */
const nameOf = ({ key, at }: StrategyTriggerMoment) => `${key} ${at}`;

const SECONDS_OF_DAY = 86_400;

/**
 * Tracks the triggers of the day that started while a strategy waited for the account or the
 * history of its bars on a symbol, while the computer slept or the app was closed, so that they run
 * late.
 */
export function createLateTriggers() {
  const states = new Map<string, TriggerState>();
  let lateRun: LateRun | null = null;
  let last: Check | null = null;
  /** Whether this page has checked the strategy with its shares. */
  let isFollowed = false;

  const isWaiting = (trigger: StrategyTriggerMoment) =>
    states.get(nameOf(trigger))?.startsWith('waits') ?? false;
  const causeOf = (trigger: StrategyTriggerMoment) =>
    states.get(nameOf(trigger)) === 'waitsForTime' ? 'computer' : 'prices';
  const hasRun = (trigger: StrategyTriggerMoment) =>
    ['ran', 'failed'].includes(states.get(nameOf(trigger)) ?? '');

  /** Reports a trigger of an earlier day that waited at the last evaluation of that day, or came later. */
  function reportSkippedDay(last: Check, symbol: string): void {
    const { spec, dateEt, seconds, accountGap, couldAct } = last;
    const schedule = { dateEt, currentSecondsEt: SECONDS_OF_DAY } as StrategySchedule;
    const missed = listStartedTriggers(spec, { symbol, schedule }, {}).find(
      (trigger) =>
        isWaiting(trigger) || (!hasRun(trigger) && trigger.secondsSince < SECONDS_OF_DAY - seconds),
    );
    const known = lateRun?.dateEt === dateEt ? lateRun : null;
    if (!missed || !couldAct || known?.isMissed) return;
    const cause = isWaiting(missed) ? (accountGap?.kind ?? causeOf(missed)) : 'computer';
    lateRun = { dateEt, at: missed.at, isMissed: true, missing: known?.missing ?? cause };
  }

  return {
    /** Records the triggers that start during a wait. */
    recordWait(started: readonly StrategyTriggerMoment[]): void {
      for (const trigger of started) {
        if (!isLate(trigger) && !states.has(nameOf(trigger)))
          states.set(nameOf(trigger), 'waitsForData');
      }
    },

    /**
     * Call it at each evaluation: records the triggers whose whole window lies since the last one.
     * `isNext` is false after a pause of the strategy. `checkedAt` is when it was last checked with its
     * shares, perhaps by an earlier page. Returns the time to keep for the next one, if a trigger has
     * started since.
     */
    recordCheck(
      { holding, context, spec, started, accountGap }: TriggerCheck,
      isNext: boolean,
      checkedAt: CheckedAt | undefined,
    ): CheckedAt | null {
      const { dateEt, currentSecondsEt: seconds } = context.schedule;
      if (seconds === null) return null;
      const hasTimedExit = Boolean(holding) && listTriggerTimes(spec).length > 0;
      const isResumed = hasTimedExit && !isFollowed && checkedAt !== undefined;
      isFollowed ||= hasTimedExit;
      const before = isResumed ? { ...checkedAt, spec, accountGap: null, couldAct: true } : last;
      const couldAct = accountGap !== null || holding !== null;
      last = { spec, dateEt, seconds, accountGap, couldAct };
      const isNewDay = before !== null && before.dateEt !== dateEt;
      if (isNewDay) {
        if (isNext || isResumed) reportSkippedDay(before, context.symbol);
        states.clear();
      }
      const gap = isNewDay || !before ? Infinity : seconds - before.seconds;
      // An edit may have moved one that was still to come.
      const wasToCome = ({ key }: StrategyTriggerMoment) =>
        !isNewDay && listTriggersToCome(before?.spec, before?.seconds ?? null).includes(key);
      for (const trigger of before && (isNext || isResumed) ? started : []) {
        if (!isLate(trigger) || hasRun(trigger)) continue;
        if (trigger.secondsSince < gap || wasToCome(trigger))
          states.set(nameOf(trigger), 'waitsForTime');
      }
      const isOld =
        checkedAt?.dateEt !== dateEt ||
        started.some(({ secondsSince }) => secondsSince < seconds - checkedAt.seconds);
      // The next page has to find those that still wait.
      const isWaitingFor = (trigger: StrategyTriggerMoment) =>
        isWaiting(trigger) || (!isLate(trigger) && !hasRun(trigger));
      return hasTimedExit && isOld && !started.some(isWaitingFor) ? { dateEt, seconds } : null;
    },

    recordRun(trigger: StrategyTriggerMoment, { ok, isStopped }: StrategyEvaluationReport): void {
      // A run that took too long is repeated.
      states.set(nameOf(trigger), ok ? 'ran' : isStopped ? 'waitsForTime' : 'failed');
      if (!isStopped) lateRun = null;
    },

    /** Call it when the code has changed: what it failed to do may still be done. */
    repeatFailed(): void {
      for (const [name, state] of states) if (state === 'failed') states.set(name, 'waitsForData');
    },

    /**
     * Returns the keys of the triggers that may run now. None run on an old price, because their
     * orders would be refused. Without a position, those of a strategy that trades are dropped: they
     * could only enter, or exit a position that is opened later.
     */
    list({ holding, context, started, accountGap }: TriggerCheck): string[] {
      const late = started.filter((trigger) => isLate(trigger) && isWaiting(trigger));
      if (late.length > 0 && !accountGap && holding === null) {
        late.forEach((trigger) => states.delete(nameOf(trigger)));
        lateRun = null;
        return [];
      }
      const due = late.filter((trigger) => !isSessionOver(trigger, context));
      const reported = due[0] ?? late.at(-1);
      if (reported) {
        const isMissed = due.length === 0;
        const missing = accountGap?.kind ?? causeOf(reported);
        lateRun = {
          dateEt: context.schedule.dateEt,
          at: reported.at,
          isMissed,
          // The account may load after the close.
          missing: isMissed ? (lateRun?.missing ?? missing) : missing,
        };
      } else if (!lateRun?.isMissed) {
        lateRun = null;
      }
      return !accountGap && isPriceCurrent(context) ? due.map(({ key }) => key) : [];
    },

    /** A missed trigger is still reported on the next morning. */
    getLateRun: () => lateRun,
  };
}
