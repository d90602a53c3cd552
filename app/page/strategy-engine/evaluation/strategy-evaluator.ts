/** Evaluates one strategy on one symbol: it runs, waits, or has nothing to do at the moment. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { CodedText } from '../../../shared/coded-texts';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import type {
  ClientStrategyEvaluation,
  EvaluationCadence,
  StrategyConsoleEvent,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';
import { findHolding } from '../memory/holding';
import type { SavedState, State, TriggerDay } from '../memory/saved-state';
import {
  listChangedKeys,
  stateKeyOf,
  type StateMemory,
  type StateOwner,
} from '../memory/state-memory';
import { positionOf } from '../orders/position';
import type { StrategyModule, StrategyPlan } from '../types';
import {
  appendEvents,
  compileFailureEvent,
  evaluationEvents,
  type NewEvent,
} from './console-events';
import { followEarlyClose } from './early-close';
import {
  buildEvaluationKey,
  followsPrices,
  isDueToday,
  isIntradayStrategy,
  resolveCadence,
} from './keys';
import {
  endTrigger,
  findLateTriggers,
  followTriggers,
  hasEnded,
  isTriggerOpen,
  joinTriggerDays,
  type TriggerCheck,
} from './late-triggers';
import type { CachedModule } from './module-cache';
import { findMissingBars } from './required-bars';
import { revealShares } from './reveal-shares';
import { convertAfterSplit } from './run-evaluation';
import { restoreReport, runStrategy, toSavedReport } from './run-strategy';
import {
  isLate,
  listStartedTriggers,
  listTriggersToCome,
  listTriggerTimes,
  resolveStrategySchedule,
} from './schedule';
import { createTimeoutGuard } from './timeout-guard';
import { canTrade, findAccountGap, findMissingPrice } from './waits';

export interface PreparedStrategy extends CachedModule, Pick<StrategyPlan, 'exitsOnly'> {
  symbols: ReadonlySet<string>;
  evaluationBarSize: string;
  requiredBarSizes: string[];
}

/** The last run of a strategy on one symbol. */
interface LastRun {
  report: StrategyEvaluationReport | null;
  evaluationKey: string | null;
  lastEvaluatedAt: string | null;
}

/** Data of one strategy on one symbol. */
interface Entry extends LastRun {
  strategyId: string;
  /** Identifies the code that runs. */
  rules: string;
  consoleEvents: StrategyConsoleEvent[];
  waitsFor: CodedText | null;
  waitsSince: string | null;
  triggerDay: TriggerDay | null;
  /** The last run didn't know the account, which it would trade in. */
  lacksAccount: boolean;
  /** The last round in which the strategy was evaluated. */
  checkedIn: number;
}

/** The bar, price or trigger for which a strategy runs. */
interface Occasion {
  owner: StateOwner;
  context: StrategyContext;
  schedule: StrategySchedule;
  cadence: EvaluationCadence;
  evaluationKey: string;
  state: State;
  triggerDay: TriggerDay;
}

const noRun: LastRun = { report: null, evaluationKey: null, lastEvaluatedAt: null };
const noWait = { waitsFor: null, waitsSince: null };

export function createStrategyEvaluator(memory: StateMemory, now: () => number) {
  const entries = new Map<string, Entry>();
  const timeoutGuard = createTimeoutGuard(now);
  /** Counts the calls that evaluate: a paused strategy misses some. */
  let round = 0;
  let consoleLength = 0;

  /** Whether new code repeats the present bar depends on what the memory still knows of it. */
  function findEntry(owner: StateOwner, rules: string): Entry {
    const stateKey = stateKeyOf(owner);
    const entry = entries.get(stateKey) ?? {
      strategyId: owner.strategy.id,
      rules,
      consoleEvents: [],
      checkedIn: 0,
      lacksAccount: false,
      ...noRun,
      ...noWait,
      triggerDay: null,
    };
    entries.set(stateKey, entry);
    if (entry.rules !== rules) Object.assign(entry, { rules, ...noRun, ...noWait });
    // It may have taken a position for none.
    if (entry.lacksAccount && owner.account) Object.assign(entry, noRun, { lacksAccount: false });
    return entry;
  }

  /** Returns what the strategy remembers, and what decides on its triggers. */
  function recall(
    { compiled: { strategy, module }, rules }: PreparedStrategy,
    owner: StateOwner,
    context: StrategyContext,
    isConcerned: boolean,
  ): { saved: SavedState; isBehind: boolean; check: TriggerCheck } {
    const { dateEt: today, currentSecondsEt } = context.schedule;
    const spec = followEarlyClose(module?.metadata?.schedule, context);
    const holding =
      canTrade(strategy) && isConcerned ? findHolding(strategy.id, context) : undefined;
    const recalled = memory.recall(owner, {
      today,
      isIntraday: isIntradayStrategy(strategy),
      rules,
      listTriggersToCome: () => listTriggersToCome(spec, currentSecondsEt),
      holding,
      convert: (state, factor) => convertAfterSplit(module, state, factor),
    });
    const { saved, elsewhere, isBehind = false } = recalled;
    const started = listStartedTriggers(spec, context, saved.state);
    const accountGap = findAccountGap(strategy, context, elsewhere);
    const canAct = accountGap !== null || isBehind || (isConcerned && holding !== null);
    return { saved, isBehind, check: { context, spec, started, rules, accountGap, canAct } };
  }

  /** Goes on with what this page, another window or an earlier page load knows of today's triggers. */
  function trackTriggers(
    entry: Entry,
    module: StrategyModule | undefined,
    owner: StateOwner,
    check: TriggerCheck,
  ): TriggerDay {
    const wasPaused = entry.checkedIn > 0 && entry.checkedIn < round - 1;
    entry.checkedIn = round;
    const last = joinTriggerDays(entry.triggerDay, memory.findTriggers(owner));
    // Code that doesn't compile has no triggers. Once it is mended, they may still come.
    const triggerDay = last && !module ? last : followTriggers(last, check, wasPaused);
    if (!isTriggerOpen(triggerDay, check)) memory.noteTriggers(owner, triggerDay);
    entry.triggerDay = triggerDay;
    return triggerDay;
  }

  /** Returns why the strategy has to wait, if it has to. */
  function findWait(
    { compiled: { strategy }, requiredBarSizes }: PreparedStrategy,
    { context, accountGap }: TriggerCheck,
    { isTriggerWindow }: StrategySchedule,
  ): CodedText | null {
    const isStopped = accountGap && (isTriggerWindow || !accountGap.isOnlyAtTriggers);
    return (
      (isStopped ? accountGap.reason : null) ??
      findMissingBars(context, strategy.contextSymbols ?? [], requiredBarSizes) ??
      findMissingPrice(strategy, context, isTriggerWindow)
    );
  }

  function addEvents(
    entry: Entry,
    strategy: ClientStrategyDocument,
    context: StrategyContext,
    added: NewEvent[],
  ): void {
    const { consoleEvents } = entry;
    entry.consoleEvents = appendEvents(consoleEvents, added, strategy, context, consoleLength);
  }

  /** Runs the strategy, and remembers what it has changed. */
  function run(entry: Entry, module: StrategyModule, occasion: Occasion): StrategyEvaluationReport {
    const { owner, context, schedule, cadence, evaluationKey, state } = occasion;
    const { strategy } = owner;
    const { currentTrigger } = schedule;
    const report = runStrategy(strategy, module, context, schedule, state);
    const { ok, isStopped = false, nextState: after } = report;
    timeoutGuard.recordRun(strategy, isStopped);
    const changedKeys = listChangedKeys(state, after);
    report.asksOnce = changedKeys.length > 0 || currentTrigger !== null;
    // On this bar, it may have run without knowing the account, and only alerted.
    report.isLate = currentTrigger
      ? isLate(currentTrigger)
      : memory.findRun({ ...owner, account: null }, evaluationKey) !== undefined;
    // The next price comes at once, and would only repeat what has changed nothing.
    if (ok && (changedKeys.length > 0 || !followsPrices(cadence))) {
      const at = context.runtime.generatedAt;
      const lastRun = { evaluationKey, at, rules: entry.rules, report: toSavedReport(report) };
      memory.endRun(owner, context.schedule.dateEt, lastRun, { changedKeys, after });
    }
    const events = evaluationEvents(strategy, context, schedule, report, state, changedKeys);
    addEvents(entry, strategy, context, events);
    return report;
  }

  /** Takes up what the strategy did on this occasion before the page was opened, or else runs it. */
  function runOnce(entry: Entry, module: StrategyModule, occasion: Occasion): void {
    const { owner, context, schedule, evaluationKey, state, triggerDay } = occasion;
    const { rules } = entry;
    const { generatedAt: now } = context.runtime;
    const earlier = memory.findRun(owner, evaluationKey);
    const report = earlier
      ? restoreReport(earlier, owner.strategy, { rules, state, now })
      : run(entry, module, occasion);
    const lacksAccount = canTrade(owner.strategy) && !owner.account;
    Object.assign(entry, { report, evaluationKey, lacksAccount, lastEvaluatedAt: now });
    const { currentTrigger } = schedule;
    if (currentTrigger) entry.triggerDay = endTrigger(triggerDay, currentTrigger, report, rules);
  }

  return {
    /** Call it before each pass over all strategies. `maxEvents` limits each console. */
    startRound(maxEvents: number): void {
      round += 1;
      consoleLength = maxEvents;
    },

    /** Forgets the runs of intraday strategies, and those that aren't listed any more. */
    startNewDay(strategies: readonly ClientStrategyDocument[]): void {
      const listed = new Map(strategies.map((strategy) => [strategy.id, strategy]));
      for (const [stateKey, entry] of entries) {
        const strategy = listed.get(entry.strategyId);
        if (!strategy) entries.delete(stateKey);
        // Keeps the evaluation key, so that the last bar of the evening isn't evaluated again.
        else if (isIntradayStrategy(strategy)) {
          const { evaluationKey } = entry;
          Object.assign(entry, { ...noRun, ...noWait, evaluationKey, consoleEvents: [] });
        }
      }
    },

    evaluate(prepared: PreparedStrategy, shared: StrategyContext): ClientStrategyEvaluation {
      const { compiled, rules, evaluationBarSize: barSize, exitsOnly } = prepared;
      const { strategy, module, error = null } = compiled;
      const context = revealShares(shared, strategy.id);
      const { symbol } = context;
      const owner = { strategy, symbol, account: canTrade(strategy) ? context.accountName : null };
      const entry = findEntry(owner, rules);
      const isExitOnly = exitsOnly.includes(symbol);
      // The shares that it looks after may be in another account.
      const isConcerned = !isExitOnly || memory.hasEntered(owner);
      if (!isConcerned) Object.assign(entry, noRun);

      const { saved, isBehind, check } = recall(prepared, owner, context, isConcerned);
      const { spec } = check;
      const triggerDay = trackTriggers(entry, module, owner, check);
      const { lateKeys, lateRun } = findLateTriggers(triggerDay, check);
      const schedule = resolveStrategySchedule(spec, context, saved.state, lateKeys);
      const waitsFor = findWait(prepared, check, schedule);
      const isNewWait = waitsFor?.text !== entry.waitsFor?.text;
      entry.waitsFor = waitsFor;
      entry.waitsSince = waitsFor && (entry.waitsSince ?? context.runtime.generatedAt);

      const cadence = resolveCadence(module, schedule);
      const evaluationKey = buildEvaluationKey(context, schedule, barSize, cadence);
      const { currentTrigger } = schedule;
      // New code may run again at the present trigger.
      const hasRun = entry.report && currentTrigger && hasEnded(triggerDay, currentTrigger);
      const isDue =
        module !== undefined &&
        !waitsFor &&
        isConcerned &&
        !isBehind &&
        !hasRun &&
        schedule.shouldEvaluate &&
        (evaluationKey !== entry.evaluationKey || entry.report?.isStopped) &&
        isDueToday(context, schedule, barSize, cadence) &&
        !timeoutGuard.isSuspended(strategy);

      if (isDue) {
        const { state } = saved;
        const occasion = { owner, context, schedule, cadence, evaluationKey, state, triggerDay };
        runOnce(entry, module, occasion);
      } else if (!module) {
        addEvents(entry, strategy, context, [compileFailureEvent(strategy, error ?? '')]);
      } else if (waitsFor && isNewWait) {
        const event = { level: 'warn', label: 'WAIT', message: waitsFor.text } as const;
        addEvents(entry, strategy, context, [event]);
      }

      return {
        strategy,
        context,
        accountPosition: positionOf(shared),
        timing: { cadence, barSize, triggerTimes: listTriggerTimes(spec) },
        report: entry.report,
        compilationError: error,
        waitsFor,
        waitsSince: entry.waitsSince,
        lateRun: isDue && schedule.isTriggerWindow ? null : lateRun,
        lastEvaluatedAt: entry.lastEvaluatedAt,
        // The key of the report, even if the current one has changed: it identifies the match.
        evaluationKey: entry.evaluationKey ?? evaluationKey,
        stateKey: stateKeyOf(owner),
        consoleEvents: entry.consoleEvents,
        isExitOnly,
        newRules: saved.rules === undefined || saved.rules === rules ? null : rules,
        split: saved.split ?? null,
      };
    },
  };
}
