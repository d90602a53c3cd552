import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type {
  StrategyContext,
  StrategySchedule,
  StrategyTriggerMoment,
} from '../../../shared/strategy-context';
import type { LateRun } from '../../../shared/strategy-evaluations';
import { isCryptoPair } from '../../../shared/symbols';
import { hasSessionClosed } from '../../../shared/trading-calendar';
import { positionOf } from '../orders/position';
import { isPriceCurrent } from '../price-age';
import type { StrategyScheduleSpec } from '../types';
import { isLate, listStartedTriggers } from './schedule';

/** Whether the session has closed since the trigger. */
function isSessionOver(
  { secondsSince }: StrategyTriggerMoment,
  { symbol, schedule: { dateEt, currentSecondsEt } }: StrategyContext,
): boolean {
  if (currentSecondsEt === null || isCryptoPair(symbol)) return false;
  const minutes = currentSecondsEt / 60;
  return hasSessionClosed(dateEt, minutes - secondsSince / 60, minutes);
}

const canTrade = ({ definition }: ClientStrategyDocument) =>
  definition !== undefined && definition.executionMode !== 'alert';

/**
 * Returns why a strategy can't run before the account has been read, or null if it can. At a
 * trigger, a strategy that trades would mistake a held position for none, and never exit it.
 */
export function findMissingAccount(
  strategy: ClientStrategyDocument,
  { accountStatus }: StrategyContext,
  isTriggered: boolean,
): CodedText | null {
  if (accountStatus === 'loading') return codedText('ACCOUNT_LOADING');
  const isMissing = accountStatus === 'failed' && isTriggered && canTrade(strategy);
  return isMissing ? codedText('ACCOUNT_UNREADABLE') : null;
}

const nowOf = ({ runtime }: StrategyContext) => Date.parse(runtime.generatedAt);

/**
 * Returns why a live strategy can't exit its position at a trigger, or null if it can: its order would
 * be refused for an old price, and the trigger would be over.
 */
export function findMissingPrice(
  { definition }: ClientStrategyDocument,
  context: StrategyContext,
  isTriggered: boolean,
): CodedText | null {
  const couldExit = definition?.executionMode === 'live' && positionOf(context) !== 0;
  if (!isTriggered || !couldExit || isPriceCurrent(context, nowOf(context))) return null;
  return codedText('PRICE_OUTDATED', { symbol: context.symbol });
}

/** What the last evaluation knew. */
interface Check {
  spec: StrategyScheduleSpec | undefined;
  dateEt: string;
  /** Of the ET day. */
  seconds: number;
  /** Without a position, a strategy that trades has nothing to exit. */
  couldAct: boolean;
}

const SECONDS_OF_DAY = 86_400;

/**
 * Tracks the triggers of the day that started while a strategy waited for the account or the
 * history of its bars on a symbol, or while the computer slept, so that they run late. Those from
 * before the app was started never run.
 */
export function createLateTriggers() {
  const ran = new Set<string>();
  const waiting = new Set<string>();
  /** Those of `waiting` that no evaluation has seen in time. */
  const skipped = new Set<string>();
  let lateRun: LateRun | null = null;
  let last: Check | null = null;

  /** Reports a trigger of an earlier day that passed after the last evaluation of that day. */
  function reportSkippedDay({ spec, dateEt, seconds, couldAct }: Check, symbol: string): void {
    const schedule = { dateEt, currentSecondsEt: SECONDS_OF_DAY } as StrategySchedule;
    const missed = listStartedTriggers(spec, { symbol, schedule }, {}).find(
      ({ key, secondsSince }) => !ran.has(key) && secondsSince < SECONDS_OF_DAY - seconds,
    );
    if (!missed || !couldAct) return;
    lateRun = { dateEt, at: missed.at, isMissed: true, missing: 'computer' };
  }

  return {
    /** Records the triggers that start during a wait. */
    recordWait(started: readonly StrategyTriggerMoment[]): void {
      for (const trigger of started) {
        if (!isLate(trigger) && !ran.has(trigger.key)) waiting.add(trigger.key);
      }
    },

    /**
     * Call it at each evaluation: records the triggers whose whole window lies since the last one.
     * `isNext` is false after a pause of the strategy.
     */
    recordCheck(
      started: readonly StrategyTriggerMoment[],
      spec: StrategyScheduleSpec | undefined,
      strategy: ClientStrategyDocument,
      context: StrategyContext,
      isNext: boolean,
    ): void {
      const { dateEt, currentSecondsEt: seconds } = context.schedule;
      if (seconds === null) return;
      const before = last;
      const isMissing = findMissingAccount(strategy, context, true) !== null;
      const couldAct = !canTrade(strategy) || isMissing || positionOf(context) !== 0;
      last = { spec, dateEt, seconds, couldAct };
      const isNewDay = before !== null && before.dateEt !== dateEt;
      if (isNewDay) {
        if (isNext) reportSkippedDay(before, context.symbol);
        [ran, waiting, skipped].forEach((keys) => keys.clear());
      }
      if (!before || !isNext) return;
      const gap = isNewDay ? Infinity : seconds - before.seconds;
      for (const trigger of started) {
        if (!isLate(trigger) || trigger.secondsSince >= gap || ran.has(trigger.key)) continue;
        waiting.add(trigger.key);
        skipped.add(trigger.key);
      }
    },

    recordRun(key: string): void {
      ran.add(key);
      waiting.delete(key);
      lateRun = null;
    },

    /**
     * Returns the keys of the triggers that may run now. None run on an old price, because their
     * orders would be refused. Without a position, those of a strategy that trades are dropped: they
     * could only enter, or exit a position that is opened later.
     */
    list(
      started: readonly StrategyTriggerMoment[],
      strategy: ClientStrategyDocument,
      context: StrategyContext,
    ): string[] {
      const late = started.filter((trigger) => isLate(trigger) && waiting.has(trigger.key));
      const isAccountMissing = findMissingAccount(strategy, context, true) !== null;
      if (late.length > 0 && canTrade(strategy) && !isAccountMissing && positionOf(context) === 0) {
        late.forEach(({ key }) => waiting.delete(key));
        lateRun = null;
        return [];
      }
      const due = late.filter((trigger) => !isSessionOver(trigger, context));
      const reported = due[0] ?? late.at(-1);
      if (reported) {
        const isMissed = due.length === 0;
        const cause = skipped.has(reported.key) ? 'computer' : 'prices';
        const missing = isAccountMissing ? 'account' : cause;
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
      return !isAccountMissing && isPriceCurrent(context, nowOf(context))
        ? due.map(({ key }) => key)
        : [];
    },

    /** A missed trigger is still reported on the next morning. */
    getLateRun: () => lateRun,
  };
}
