/**
 * Follows a strategy's set times through the day, so that one that passes while it can't run comes late:
 * it lacks prices or the account, or the computer sleeps, or the app is closed.
 */
import type {
  StrategyContext,
  StrategySchedule,
  StrategyTriggerMoment,
} from '../../../shared/strategy-context';
import type { LateRun, StrategyEvaluationReport } from '../../../shared/strategy-evaluations';
import { isCryptoPair } from '../../../shared/symbols';
import { hasSessionClosed } from '../../../shared/trading-calendar';
import type { TrackedTrigger, TriggerDay } from '../memory/saved-state';
import { isPriceCurrent } from '../price-age';
import type { StrategyScheduleSpec } from '../types';
import { isLate, listStartedTriggers, listTriggers } from './schedule';
import type { AccountGap } from './waits';

/** A strategy's triggers on a symbol, now. */
export interface TriggerCheck {
  context: StrategyContext;
  spec: StrategyScheduleSpec | undefined;
  started: readonly StrategyTriggerMoment[];
  /** Identifies the strategy's present code. */
  rules: string;
  /** Why its account can't be traded. */
  accountGap: AccountGap | null;
  /** Without a position, a strategy that trades has nothing to exit. */
  canAct: boolean;
}

const SECONDS_OF_DAY = 86_400;
/** A trigger that an edit has moved further back than this is meant for the next day. */
const MAX_EDIT_SECONDS = 600;

type Named = Pick<TrackedTrigger, 'key' | 'at'>;

/** An edit may move a trigger that has run already. */
const isSame = (one: Named, other: Named) => one.key === other.key && one.at === other.at;

/** What has failed with other code may still be done. */
const isOpen = ({ isOver, failedRules }: TrackedTrigger, rules: string) =>
  !isOver && failedRules !== rules;

/** Whether the session has closed since the trigger. */
function isSessionOver(
  { secondsSince }: StrategyTriggerMoment,
  { symbol, schedule: { dateEt, currentSecondsEt } }: StrategyContext,
): boolean {
  if (currentSecondsEt === null || isCryptoPair(symbol)) return false;
  const minutes = currentSecondsEt / 60;
  return hasSessionClosed(dateEt, minutes - secondsSince / 60, minutes);
}

/** Returns what a trigger that has started waits for, or for want of what it was missed. */
function findMissing(
  trigger: StrategyTriggerMoment,
  { missing = 'computer' }: TrackedTrigger,
  { accountGap, context }: TriggerCheck,
): LateRun['missing'] {
  // The account may load after the close.
  if (isSessionOver(trigger, context) && missing !== 'computer') return missing;
  if (accountGap) return accountGap.kind;
  return isLate(trigger) && missing === 'computer' ? missing : 'prices';
}

/** Returns the last trigger of an earlier day that never ran. */
function findMissed(
  { dateEt, triggers, couldAct, missed }: TriggerDay,
  { context: { symbol }, rules }: TriggerCheck,
): LateRun | null {
  const schedule = { dateEt, currentSecondsEt: SECONDS_OF_DAY } as StrategySchedule;
  const spec = { triggers: triggers.map(({ key, at }) => ({ key, at })) };
  const started = listStartedTriggers(spec, { symbol, schedule }, {});
  const last = triggers.findLast(
    (trigger) => isOpen(trigger, rules) && started.some((one) => isSame(one, trigger)),
  );
  if (!last || !couldAct) return missed;
  return { dateEt, at: last.at, isMissed: true, missing: last.missing ?? 'computer' };
}

/** Joins what this page knows with what is stored: another window may have run a trigger. */
export function joinTriggerDays(
  own: TriggerDay | null,
  stored: TriggerDay | null,
): TriggerDay | null {
  if (!own || !stored) return own ?? stored;
  if (own.dateEt !== stored.dateEt) return own.dateEt > stored.dateEt ? own : stored;
  const triggers = own.triggers.map((trigger) => ({
    ...stored.triggers.find((one) => isSame(one, trigger)),
    ...trigger,
  }));
  const others = stored.triggers.filter((one) => !triggers.some((trigger) => isSame(one, trigger)));
  return { ...own, triggers: [...triggers, ...others], missed: own.missed && stored.missed };
}

/**
 * Returns what has become of today's triggers. Those that had passed when the page first saw the strategy
 * are over; so are, without a position, all that are late: they could only enter, or exit a position
 * that is opened later.
 */
export function followTriggers(last: TriggerDay | null, check: TriggerCheck): TriggerDay {
  const { context, spec, started, rules, canAct } = check;
  const { dateEt, currentSecondsEt } = context.schedule;
  const isNewDay = last !== null && last.dateEt !== dateEt;
  const known = isNewDay ? [] : (last?.triggers ?? []);

  function follow(trigger: StrategyTriggerMoment): TrackedTrigger {
    const { key, at, secondsSince } = trigger;
    const tracked = known.find((one) => isSame(one, trigger));
    const wasMoved =
      secondsSince < MAX_EDIT_SECONDS && known.some((one) => one.key === key && isOpen(one, rules));
    const isStarted = started.some((one) => isSame(one, trigger));
    const isDue = isStarted && canAct && (tracked !== undefined || isNewDay || wasMoved);
    if (isLate(trigger) && !isDue) return { key, at, isOver: true };
    const present = tracked ?? { key, at };
    return isStarted ? { ...present, missing: findMissing(trigger, present, check) } : present;
  }
  const triggers = listTriggers(spec, currentSecondsEt).map(follow);
  // One that has run doesn't run again when it is moved away and back.
  const moved = known.filter((one) => one.isOver && !triggers.some((other) => isSame(one, other)));
  const missed = isNewDay ? findMissed(last, check) : (last?.missed ?? null);
  return {
    dateEt,
    triggers: [...triggers, ...moved],
    couldAct: canAct,
    missed: canAct ? missed : null,
  };
}

/**
 * Whether a trigger may be about to run in its window. That is known only at the next check, and until
 * then, the next page load would take it for missed.
 */
export const isTriggerOpen = (day: TriggerDay, { started, rules }: TriggerCheck): boolean =>
  started.some(
    (trigger) =>
      !isLate(trigger) && day.triggers.some((one) => isSame(one, trigger) && isOpen(one, rules)),
  );

/**
 * Returns the triggers that may run late now, and what to tell the user of those that don't. None run on
 * an old price, because their orders would be refused.
 */
export function findLateTriggers(
  { dateEt, triggers, missed }: TriggerDay,
  { context, started, rules, accountGap }: TriggerCheck,
): { lateKeys: string[]; lateRun: LateRun | null } {
  const findOpen = (trigger: StrategyTriggerMoment) =>
    triggers.find((one) => isSame(one, trigger) && isOpen(one, rules));
  const late = started.filter((trigger) => isLate(trigger) && findOpen(trigger));
  const due = late.filter((trigger) => !isSessionOver(trigger, context));
  const reported = due[0] ?? late.at(-1);
  // The position may have been closed since.
  if (!reported)
    return { lateKeys: [], lateRun: context.accountStatus === 'loading' ? null : missed };
  const missing = findOpen(reported)?.missing ?? 'computer';
  return {
    lateKeys: !accountGap && isPriceCurrent(context) ? due.map(({ key }) => key) : [],
    lateRun: { dateEt, at: reported.at, isMissed: due.length === 0, missing },
  };
}

/** Notes that a trigger has run. A run that took too long is repeated. */
export function endTrigger(
  day: TriggerDay,
  trigger: StrategyTriggerMoment,
  { ok, isStopped }: StrategyEvaluationReport,
  rules: string,
): TriggerDay {
  if (isStopped) return day;
  const outcome = ok ? { isOver: true } : { failedRules: rules };
  const triggers = day.triggers.map((one) => (isSame(one, trigger) ? { ...one, ...outcome } : one));
  return { ...day, triggers, missed: null };
}
