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

/** An edit may move a trigger that has run already. */
const nameOf = ({ key, at }: Pick<TrackedTrigger, 'key' | 'at'>) => `${key} ${at}`;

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
  { missing }: TrackedTrigger,
  { accountGap, context }: TriggerCheck,
): LateRun['missing'] {
  // The account may load after the close.
  if (missing && isSessionOver(trigger, context)) return missing;
  if (accountGap) return accountGap.kind;
  return isLate(trigger) && (!missing || missing === 'computer') ? 'computer' : 'prices';
}

/** Returns the last trigger of an earlier day that never ran. */
function findMissed(
  { dateEt, triggers, couldAct, missed }: TriggerDay,
  { context: { symbol }, rules }: TriggerCheck,
): LateRun | null {
  const schedule = { dateEt, currentSecondsEt: SECONDS_OF_DAY } as StrategySchedule;
  const open = Object.values(triggers).filter((trigger) => isOpen(trigger, rules));
  const spec = { triggers: open.map(({ key, at }) => ({ key, at })) };
  const last = listStartedTriggers(spec, { symbol, schedule }, {}).at(-1);
  if (!last || !couldAct) return missed;
  const { missing = 'computer' } = triggers[nameOf(last)] ?? {};
  return { dateEt, at: last.at, isMissed: true, missing };
}

const listEnded = ({ triggers }: TriggerDay) =>
  Object.fromEntries(Object.entries(triggers).filter(([, trigger]) => trigger.isOver));

/** Joins what this page knows with what is stored: another window may have run a trigger. */
export function joinTriggerDays(
  own: TriggerDay | null,
  stored: TriggerDay | null,
): TriggerDay | null {
  if (!own || !stored) return own ?? stored;
  if (own.dateEt !== stored.dateEt) return own.dateEt > stored.dateEt ? own : stored;
  return {
    ...own,
    triggers: { ...own.triggers, ...listEnded(stored) },
    missed: own.missed && stored.missed,
  };
}

/**
 * Returns what has become of today's triggers. Those that had passed when the page first saw the strategy,
 * or that came during a pause, are over; so are, without a position, all that are late: they could only
 * enter, or exit a position that is opened later.
 */
export function followTriggers(
  last: TriggerDay | null,
  check: TriggerCheck,
  wasPaused: boolean,
): TriggerDay {
  const { context, spec, started, rules, canAct } = check;
  const { dateEt, currentSecondsEt } = context.schedule;
  const isNewDay = last !== null && last.dateEt !== dateEt;
  const today = isNewDay ? null : last;
  const known = today?.triggers ?? {};
  const startedNames = started.map(nameOf);

  /** Whether a trigger that has passed was still to come, or waited, at the last check. */
  function wasExpected({ key, at, secondsSince }: StrategyTriggerMoment): boolean {
    const tracked = known[nameOf({ key, at })];
    if (wasPaused) return tracked?.missing !== undefined;
    if (tracked || isNewDay) return true;
    const wasMoved = Object.values(known).some((one) => one.key === key && isOpen(one, rules));
    return wasMoved && secondsSince < MAX_EDIT_SECONDS;
  }

  // One that has run doesn't run again when it is moved away and back.
  const triggers = today ? listEnded(today) : {};
  for (const trigger of listTriggers(spec, currentSecondsEt)) {
    const { key, at } = trigger;
    const name = nameOf(trigger);
    const tracked = known[name] ?? { key, at };
    const isStarted = startedNames.includes(name);
    const mayRunLate = isStarted && canAct && wasExpected(trigger);
    if (isLate(trigger) && !mayRunLate) triggers[name] = { key, at, isOver: true };
    else if (isStarted)
      triggers[name] = { ...tracked, missing: findMissing(trigger, tracked, check) };
    else triggers[name] = tracked;
  }
  const missed = isNewDay && !wasPaused ? findMissed(last, check) : (last?.missed ?? null);
  return { dateEt, triggers, couldAct: canAct, missed: canAct ? missed : null };
}

/** Returns the triggers that have started and may still run. */
const listOpen = ({ triggers }: TriggerDay, { started, rules }: TriggerCheck) =>
  started.filter((trigger) => {
    const tracked = triggers[nameOf(trigger)];
    return tracked !== undefined && isOpen(tracked, rules);
  });

/**
 * Whether a trigger may be about to run in its window. That is known only at the next check, and until
 * then, the next page load would take it for missed.
 */
export const isTriggerOpen = (day: TriggerDay, check: TriggerCheck): boolean =>
  listOpen(day, check).some((trigger) => !isLate(trigger));

/**
 * Returns the triggers that may run late now, and what to tell the user of those that don't. None run on
 * an old price, because their orders would be refused.
 */
export function findLateTriggers(
  day: TriggerDay,
  check: TriggerCheck,
): { lateKeys: string[]; lateRun: LateRun | null } {
  const { context, accountGap } = check;
  const late = listOpen(day, check).filter(isLate);
  const due = late.filter((trigger) => !isSessionOver(trigger, context));
  const reported = due[0] ?? late.at(-1);
  // The position may have been closed since.
  const missed = context.accountStatus === 'loading' ? null : day.missed;
  if (!reported) return { lateKeys: [], lateRun: missed };
  const { missing = 'computer' } = day.triggers[nameOf(reported)] ?? {};
  return {
    lateKeys: !accountGap && isPriceCurrent(context) ? due.map(({ key }) => key) : [],
    lateRun: { dateEt: day.dateEt, at: reported.at, isMissed: due.length === 0, missing },
  };
}

/** Whether a trigger has run, perhaps before another one whose window overlaps with its own. */
export const hasEnded = ({ triggers }: TriggerDay, trigger: StrategyTriggerMoment): boolean =>
  triggers[nameOf(trigger)]?.isOver === true;

/** Notes that a trigger has run. A run that took too long is repeated. */
export function endTrigger(
  day: TriggerDay,
  { key, at }: StrategyTriggerMoment,
  { ok, isStopped }: StrategyEvaluationReport,
  rules: string,
): TriggerDay {
  if (isStopped) return day;
  const ended = { key, at, ...(ok ? { isOver: true } : { failedRules: rules }) };
  return { ...day, triggers: { ...day.triggers, [nameOf(ended)]: ended }, missed: null };
}
