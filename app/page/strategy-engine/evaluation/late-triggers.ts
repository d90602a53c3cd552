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
import { isLate, listStartedTriggers, listTriggers } from './schedule';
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
const nameOf = ({ key, at }: Pick<StrategyTriggerMoment, 'key' | 'at'>) => `${key} ${at}`;
const namesOf = (triggers: CheckedAt['triggers']) => triggers.map(nameOf).join();

const SECONDS_OF_DAY = 86_400;
/** A trigger that an edit has moved further back than this is meant for the next day. */
const MAX_EDIT_SECONDS = 600;

/** Whether another window has checked the strategy since this one did. */
const isAfter = (checkedAt: CheckedAt | undefined, last: Check | null): boolean =>
  checkedAt !== undefined &&
  last !== null &&
  (checkedAt.dateEt > last.dateEt ||
    (checkedAt.dateEt === last.dateEt && checkedAt.seconds > last.seconds));

const restoreCheck = ({ dateEt, seconds, triggers }: CheckedAt): Check => ({
  dateEt,
  seconds,
  spec: { triggers: [...triggers] },
  accountGap: null,
  couldAct: true,
});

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
      const triggers = listTriggers(spec, seconds).map(({ key, at }) => ({ key, at }));
      const hasTimedExit = Boolean(holding) && triggers.length > 0;
      const isOfOther = isFollowed && isAfter(checkedAt, last);
      // What has run there has run.
      if (isOfOther) states.clear();
      const isResumed = hasTimedExit && checkedAt !== undefined && (!isFollowed || isOfOther);
      if (isResumed) lateRun = checkedAt.missed ?? null;
      isFollowed ||= hasTimedExit;
      const before = isResumed ? restoreCheck(checkedAt) : last;
      const couldAct = accountGap !== null || holding !== null;
      last = { spec, dateEt, seconds, accountGap, couldAct };
      const isNewDay = before !== null && before.dateEt !== dateEt;
      if (isNewDay) {
        if (isNext || isResumed) reportSkippedDay(before, context.symbol);
        states.clear();
      }
      const gap = isNewDay || !before ? Infinity : seconds - before.seconds;
      const planned = listTriggers(before?.spec, before?.seconds ?? null);
      function wasMissed({ key, at, secondsSince }: StrategyTriggerMoment): boolean {
        const isMoved = !isNewDay && !planned.some((one) => nameOf(one) === nameOf({ key, at }));
        if (!isMoved) return secondsSince < gap;
        const wasToCome = planned.some((one) => one.key === key && one.secondsSince < 0);
        return wasToCome && secondsSince < MAX_EDIT_SECONDS;
      }
      for (const trigger of before && (isNext || isResumed) ? started : []) {
        if (isLate(trigger) && !hasRun(trigger) && wasMissed(trigger))
          states.set(nameOf(trigger), 'waitsForTime');
      }
      const missed = lateRun?.isMissed ? lateRun : undefined;
      const isOld =
        checkedAt?.dateEt !== dateEt ||
        checkedAt.missed?.dateEt !== missed?.dateEt ||
        namesOf(checkedAt.triggers) !== namesOf(triggers) ||
        started.some(({ secondsSince }) => secondsSince < seconds - checkedAt.seconds);
      // The next page has to find those that still wait.
      const isWaitingFor = (trigger: StrategyTriggerMoment) =>
        isWaiting(trigger) || (!isLate(trigger) && !hasRun(trigger));
      const isSettled = hasTimedExit && !started.some(isWaitingFor);
      return isOld && isSettled ? { dateEt, seconds, triggers, missed } : null;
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
      if (!accountGap && holding === null) {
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
