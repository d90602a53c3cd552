/** Evaluates one strategy on one symbol: it runs, waits, or has nothing to do at the moment. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import { parseClock } from '../../../shared/market-time';
import { isRecent } from '../../../shared/recency';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import { isOrderOf } from '../../../shared/strategy-order-rules';
import type {
  ClientStrategyEvaluation,
  EvaluationCadence,
  StrategyConsoleEvent,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';
import { findHolding } from '../memory/holding';
import type { SavedRun, SavedState, State } from '../memory/saved-state';
import {
  listChangedKeys,
  stateKeyOf,
  type StateMemory,
  type StateOwner,
} from '../memory/state-memory';
import { asksOnlyToEnter } from '../orders/asked-orders';
import { isEntryPending } from '../orders/order-reference';
import type { StrategyModule, StrategyPlan } from '../types';
import { placeBeforeClose } from './before-close';
import { appendEvents, evaluationEvents, type NewEvent } from './console-events';
import {
  buildEvaluationKey,
  followsPrices,
  isDueToday,
  isIntradayStrategy,
  resolveCadence,
} from './keys';
import type { CachedModule } from './module-cache';
import { addOwnPosition } from './own-position';
import { findMissingBars } from './required-bars';
import { convertAfterSplit } from './run-evaluation';
import { restoreReport, runStrategy, toSavedReport } from './run-strategy';
import { isLate, listTriggers, resolveStrategySchedule } from './schedule';
import {
  endSetTimes,
  followSetTimes,
  forgetFlag,
  isMissed,
  listOpen,
  listSetTimes,
  type SetTime,
} from './set-times';
import { createTimeoutGuard } from './timeout-guard';
import { canTrade, findMissingAccount, findMissingPrice } from './waits';

export interface PreparedStrategy extends CachedModule, Pick<StrategyPlan, 'exitsOnly'> {
  symbols: ReadonlySet<string>;
  evaluationBarSize: string;
  requiredBarSizes: string[];
}

/** The last run of a strategy on one symbol. */
interface LastRun {
  report: StrategyEvaluationReport | null;
  evaluationKey: string | null;
  /** Of the run before. When prices come from another source, an older one may come once more. */
  earlierKey: string | null;
  lastEvaluatedAt: string | null;
  undoRun?: ClientStrategyEvaluation['undoRun'];
}

/** Data of one strategy on one symbol. */
interface Entry extends LastRun {
  strategyId: string;
  /** Identifies the code that runs. */
  rules: string;
  consoleEvents: StrategyConsoleEvent[];
  waitsFor: CodedText | null;
  waitsSince: string | null;
  /** When the strategy has failed at its set times. Milliseconds since 1970, like `knownAt`. */
  failedAt: Readonly<Record<string, number>>;
  /** When the page has last known what there is to exit, or else has first seen the strategy. */
  knownAt: number;
}

/** The bar, price or trigger for which a strategy runs. */
interface Occasion {
  strategy: ClientStrategyDocument;
  owner: StateOwner;
  context: StrategyContext;
  schedule: StrategySchedule;
  cadence: EvaluationCadence;
  evaluationKey: string;
  state: State;
  saved: SavedState;
  setTimes: readonly SetTime[];
  setTime: SetTime | undefined;
  isExitOnly: boolean;
}

/** At a set time, code that fails is run again after a while: it may lack a figure. */
const RETRY_MS = 5_000;

const noRun: LastRun = {
  report: null,
  evaluationKey: null,
  earlierKey: null,
  lastEvaluatedAt: null,
  undoRun: undefined,
};
const noWait = { waitsFor: null, waitsSince: null };

export function createStrategyEvaluator(memory: StateMemory, now: () => number) {
  const entries = new Map<string, Entry>();
  const timeoutGuard = createTimeoutGuard(now);
  let consoleLength = 0;

  /** Whether new code repeats the present bar depends on what the memory still knows of it. */
  function findEntry(owner: StateOwner, rules: string, now: number): Entry {
    const stateKey = stateKeyOf(owner);
    const entry = entries.get(stateKey) ?? {
      strategyId: owner.strategyId,
      rules,
      consoleEvents: [],
      knownAt: now,
      failedAt: {},
      ...noRun,
      ...noWait,
    };
    entries.set(stateKey, entry);
    if (entry.rules !== rules) Object.assign(entry, { rules, ...noRun, ...noWait, failedAt: {} });
    return entry;
  }

  /** Returns what the strategy remembers, and which of its set times have come. */
  function recall(
    { compiled: { strategy, module }, rules }: PreparedStrategy,
    entry: Entry,
    owner: StateOwner,
    context: StrategyContext,
    isConcerned: boolean,
  ) {
    const setTimes = listSetTimes(module?.metadata?.schedule, context, canTrade(strategy));
    const now = Date.parse(context.runtime.generatedAt);
    const { knownAt: since } = entry;
    const holding =
      canTrade(strategy) && isConcerned ? findHolding(strategy.id, context) : undefined;
    const isKnown = module !== undefined && (holding !== undefined || !canTrade(strategy));
    const { saved, elsewhere } = memory.recall(owner, {
      today: context.schedule.dateEt,
      isIntraday: isIntradayStrategy(strategy),
      rules,
      holding,
      hasTraded: (context.fills ?? []).some(({ orderRef }) => isOrderOf(strategy.id, orderRef)),
      followSetTimes: isKnown
        ? (known, canExit) => followSetTimes(setTimes, known, { now, since, canExit })
        : undefined,
      convert: (state, factor) => convertAfterSplit(module, state, factor),
    });
    if (isKnown) entry.knownAt = now;
    const open = listOpen(setTimes, (canTrade(strategy) && elsewhere) || saved, since);
    const due = open.filter((one) => !isMissed(one, context));
    // An alert of yesterday is of no use today. While the account loads, the position may be gone.
    const isTold = ({ dateEt }: SetTime) =>
      isConcerned &&
      context.accountStatus !== 'loading' &&
      (canTrade(strategy) || dateEt === context.schedule.dateEt);
    const missed = open.filter((one) => !due.includes(one) && isTold(one));
    const ready = due.filter(({ name }) => !isRecent(entry.failedAt[name] ?? 0, RETRY_MS, now));
    // One that waits for a price holds up no other.
    const setTime =
      ready.find(({ trigger }) => !findMissingPrice(strategy, context, trigger)) ?? ready[0];
    return { saved, elsewhere, setTimes, missed, setTime };
  }

  /** Returns what the console is to tell of the run. */
  function run(entry: Entry, module: StrategyModule, occasion: Occasion): NewEvent[] {
    const { strategy, owner, context, schedule, cadence, evaluationKey, state } = occasion;
    const { saved, setTimes, setTime, isExitOnly } = occasion;
    const { generatedAt: at } = context.runtime;
    const report = runStrategy(strategy, module, context, schedule, state);
    const { ok, isStopped = false, nextState: after } = report;
    timeoutGuard.recordRun(strategy, isStopped);
    const changedKeys = listChangedKeys(state, after);
    report.asksOnce = changedKeys.length > 0 || setTime !== undefined;
    report.isLate = setTime !== undefined && isLate(setTime.trigger);
    // After an absence, it decides on an entry again once the account is read. Exits don't wait for that.
    const isOfBefore =
      canTrade(strategy) && context.accountStatus === 'outdated' && report.asksOnce;
    if (isOfBefore && asksOnlyToEnter({ strategy, context, report, isExitOnly })) return [];
    // The next price comes at once, and would only repeat what has changed nothing.
    if (ok && (changedKeys.length > 0 || !followsPrices(cadence))) {
      const lastRun = { evaluationKey, at, rules: entry.rules, report: toSavedReport(report) };
      const ended = endSetTimes(setTimes, setTime, schedule, changedKeys);
      memory.endRun(owner, schedule.dateEt, lastRun, ended, after);
    }
    if (!ok && setTime) entry.failedAt = { ...entry.failedAt, [setTime.name]: Date.parse(at) };
    const undoRun = () => {
      const isUndone = memory.undoRun(owner, evaluationKey, saved);
      if (isUndone) Object.assign(entry, noRun);
      return isUndone;
    };
    Object.assign(entry, {
      report,
      evaluationKey,
      earlierKey: entry.evaluationKey,
      lastEvaluatedAt: at,
      undoRun: setTime ? undefined : undoRun,
    });
    return evaluationEvents(strategy, context, schedule, report, state, changedKeys);
  }

  return {
    limitConsoles(maxEvents: number): void {
      consoleLength = maxEvents;
    },

    /** Forgets the runs of intraday strategies, and those that aren't listed any more. */
    startNewDay(strategies: readonly ClientStrategyDocument[]): void {
      const listed = new Map(strategies.map((strategy) => [strategy.id, strategy]));
      for (const [stateKey, entry] of entries) {
        const strategy = listed.get(entry.strategyId);
        if (!strategy) entries.delete(stateKey);
        else if (isIntradayStrategy(strategy))
          Object.assign(entry, noRun, noWait, { consoleEvents: [] });
      }
    },

    evaluate(prepared: PreparedStrategy, shared: StrategyContext): ClientStrategyEvaluation {
      const { compiled, rules, evaluationBarSize: barSize, exitsOnly } = prepared;
      const { strategy, module, error = null } = compiled;
      const context = addOwnPosition(shared, strategy.id);
      const { symbol } = context;
      const account = canTrade(strategy) ? context.accountName : null;
      const owner = { strategyId: strategy.id, symbol, account };
      const { generatedAt } = context.runtime;
      const entry = findEntry(owner, rules, Date.parse(generatedAt));
      const isExitOnly = exitsOnly.includes(symbol);
      // The shares that it looks after may be in another account.
      const isConcerned =
        !isExitOnly || context.ownPosition !== null || isEntryPending(context, strategy.id);
      // The settings may have named another account, or the first one.
      const isNew = context.accountStatus === 'loading';
      if (!isConcerned || isNew) Object.assign(entry, noRun);

      const recalled = recall(prepared, entry, owner, context, isConcerned);
      const { saved, setTimes, missed, setTime } = recalled;
      const { lastRun } = saved;
      const { dateEt } = context.schedule;
      const trigger = setTime?.trigger ?? null;
      const state = forgetFlag(saved.state, dateEt, trigger);
      const spec = placeBeforeClose(module?.metadata?.schedule, {
        symbol,
        dateEt,
        canTrade: canTrade(strategy),
      });
      const schedule = resolveStrategySchedule(spec, context, state, trigger);
      const triggerTimes = listTriggers(spec, null).map(({ at }) => at);
      const unreadable = triggerTimes.find((at) => parseClock(at) === null);
      const cadence = resolveCadence(module, schedule);
      const missing =
        findMissingAccount(strategy, context, recalled, cadence) ??
        findMissingBars(context, strategy.contextSymbols ?? [], prepared.requiredBarSizes);

      const restore = (run: SavedRun, evaluationKey: string, lastEvaluatedAt: string) => {
        const report = restoreReport(run, { rules, state, now: generatedAt });
        Object.assign(entry, { report, evaluationKey, lastEvaluatedAt, undoRun: undefined });
      };
      // The page may have ended before the orders of a set time went out.
      const isOfToday = lastRun?.evaluationKey.startsWith(`scheduled|${dateEt}|`);
      if (!entry.report && isConcerned && isOfToday && lastRun?.rules === rules)
        restore(lastRun, lastRun.evaluationKey, lastRun.at);

      const evaluationKey = buildEvaluationKey(context, schedule, barSize, cadence);
      const hasRun = [entry.evaluationKey, entry.earlierKey].includes(evaluationKey);
      const isDue =
        module !== undefined &&
        !missing &&
        isConcerned &&
        schedule.shouldEvaluate &&
        (trigger || !hasRun || entry.report?.isStopped) &&
        isDueToday(context, schedule, barSize, cadence) &&
        !timeoutGuard.isSuspended(strategy);

      const earlier = isDue && !trigger ? memory.findRun(owner, evaluationKey) : undefined;
      const wait =
        missing ?? (isDue && !earlier ? findMissingPrice(strategy, context, trigger) : null);
      // The others run.
      const waitsFor =
        wait ?? (unreadable ? codedText('TIME_UNREADABLE', { time: unreadable }) : null);
      const isNewWait = waitsFor?.text !== entry.waitsFor?.text;
      entry.waitsFor = waitsFor;
      entry.waitsSince = waitsFor && (entry.waitsSince ?? generatedAt);

      let events: NewEvent[] = [];
      if (earlier) {
        restore(earlier, evaluationKey, generatedAt);
      } else if (isDue && !wait) {
        const moment = { context, schedule, cadence, evaluationKey, setTimes, setTime, isExitOnly };
        events = run(entry, module, { ...moment, strategy, owner, saved, state });
      } else if (!module) {
        const details = { version: strategy.version };
        events = [{ level: 'error', label: 'COMPILE', message: error ?? '', details }];
      } else if (waitsFor && isNewWait) {
        events = [{ level: 'warn', label: 'WAIT', message: waitsFor.text }];
      }
      const { consoleEvents } = entry;
      entry.consoleEvents = appendEvents(consoleEvents, events, strategy, context, consoleLength);

      const late = wait && setTime && isLate(setTime.trigger) ? [setTime] : [];
      return {
        strategy,
        context,
        timing: { cadence, barSize, triggerTimes },
        report: entry.report,
        compilationError: error,
        waitsFor,
        waitsSince: entry.waitsSince,
        passedTimes: [...missed, ...late].map((one) => ({
          dateEt: one.dateEt,
          at: one.trigger.at,
          isMissed: missed.includes(one),
        })),
        lastEvaluatedAt: entry.lastEvaluatedAt,
        // The key of the report, even if the current one has changed: it identifies the match.
        evaluationKey: entry.evaluationKey ?? evaluationKey,
        undoRun: entry.undoRun,
        stateKey: stateKeyOf(owner),
        consoleEvents: entry.consoleEvents,
        isExitOnly,
        newRules: saved.rules === undefined || saved.rules === rules ? null : rules,
        split: saved.split ?? null,
      };
    },
  };
}
