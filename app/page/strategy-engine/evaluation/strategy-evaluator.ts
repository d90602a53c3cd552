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
import type { SavedState, State } from '../memory/saved-state';
import {
  listChangedKeys,
  stateKeyOf,
  type StateMemory,
  type StateOwner,
} from '../memory/state-memory';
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
import { createLateTriggers, type TriggerCheck } from './late-triggers';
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
  lateTriggers: ReturnType<typeof createLateTriggers>;
  /** The last run didn't know the account, which it would trade in. */
  lacksAccount: boolean;
  /** The last round in which the strategy was evaluated. */
  checkedIn: number;
}

/** When and where a strategy runs. */
interface Occasion {
  owner: StateOwner;
  context: StrategyContext;
  schedule: StrategySchedule;
  cadence: EvaluationCadence;
  evaluationKey: string;
  state: State;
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
      lateTriggers: createLateTriggers(),
    };
    entries.set(stateKey, entry);
    if (entry.rules !== rules) {
      entry.lateTriggers.repeatFailed();
      Object.assign(entry, { rules, ...noRun, ...noWait });
    }
    // It may have taken a position for none.
    if (entry.lacksAccount && owner.account) Object.assign(entry, noRun, { lacksAccount: false });
    return entry;
  }

  /** Resolves whether the strategy runs now, perhaps late. */
  function followSchedule(
    entry: Entry,
    owner: StateOwner,
    saved: SavedState,
    check: TriggerCheck,
  ): StrategySchedule {
    const { lateTriggers, checkedIn } = entry;
    const checkedAt = lateTriggers.recordCheck(check, checkedIn === round - 1, saved.checkedAt);
    if (checkedAt) memory.noteCheck(owner, checkedAt);
    entry.checkedIn = round;
    const lateKeys = lateTriggers.list(check);
    return resolveStrategySchedule(check.spec, check.context, saved.state, lateKeys);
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

  /** Runs the strategy, and remembers what it has changed. Returns what to write to its console. */
  function run(entry: Entry, module: StrategyModule, occasion: Occasion): NewEvent[] {
    const { owner, context, schedule, cadence, evaluationKey, state } = occasion;
    const { strategy } = owner;
    const { currentTrigger } = schedule;
    const report = runStrategy(strategy, module, context, schedule, state);
    const { ok, isStopped = false, nextState: after } = report;
    timeoutGuard.recordRun(strategy, isStopped);
    const changedKeys = listChangedKeys(state, after);
    report.asksOnce = changedKeys.length > 0 || currentTrigger !== null;
    report.isLate = currentTrigger
      ? isLate(currentTrigger)
      : memory.hasRunWithoutAccount(owner, evaluationKey);
    entry.report = report;
    // The next price comes at once, and would only repeat what has changed nothing.
    if (ok && (changedKeys.length > 0 || !followsPrices(cadence))) {
      const at = context.runtime.generatedAt;
      const lastRun = { evaluationKey, at, rules: entry.rules, report: toSavedReport(report) };
      memory.endRun(owner, context.schedule.dateEt, lastRun, { changedKeys, after });
    }
    return evaluationEvents(strategy, context, schedule, report, state, changedKeys);
  }

  /** Takes up what the strategy did on this occasion before the page was opened, or else runs it. */
  function runOnce(entry: Entry, module: StrategyModule, occasion: Occasion): NewEvent[] {
    const { owner, context, schedule, evaluationKey, state } = occasion;
    const { generatedAt: now } = context.runtime;
    const earlier = memory.findRun(owner, evaluationKey);
    if (earlier)
      entry.report = restoreReport(earlier, owner.strategy, { rules: entry.rules, state, now });
    const events = earlier ? [] : run(entry, module, occasion);
    const { currentTrigger } = schedule;
    if (currentTrigger) entry.lateTriggers.recordRun(currentTrigger, entry.report!);
    const lacksAccount = canTrade(owner.strategy) && !owner.account;
    Object.assign(entry, { evaluationKey, lacksAccount, lastEvaluatedAt: now });
    return events;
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

      const spec = followEarlyClose(module?.metadata?.schedule, context);
      const holding =
        canTrade(strategy) && isConcerned ? findHolding(strategy.id, context) : undefined;
      const { saved, elsewhere, isBehind } = memory.recall(owner, {
        today: context.schedule.dateEt,
        isIntraday: isIntradayStrategy(strategy),
        rules,
        listTriggersToCome: () => listTriggersToCome(spec, context.schedule.currentSecondsEt),
        holding,
        convert: (state, factor) => convertAfterSplit(module, state, factor),
      });

      const started = listStartedTriggers(spec, context, saved.state);
      const accountGap = findAccountGap(strategy, context, elsewhere);
      const check = { holding, context, spec, started, accountGap };
      const schedule = followSchedule(entry, owner, saved, check);
      const waitsFor = findWait(prepared, check, schedule);
      if (waitsFor) entry.lateTriggers.recordWait(started);
      const isNewWait = waitsFor?.text !== entry.waitsFor?.text;
      entry.waitsFor = waitsFor;
      entry.waitsSince = waitsFor && (entry.waitsSince ?? context.runtime.generatedAt);

      const cadence = resolveCadence(module, schedule);
      const evaluationKey = buildEvaluationKey(context, schedule, barSize, cadence);
      const isDue =
        isConcerned &&
        !isBehind &&
        schedule.shouldEvaluate &&
        (evaluationKey !== entry.evaluationKey || entry.report?.isStopped) &&
        isDueToday(context, schedule, barSize, cadence) &&
        !timeoutGuard.isSuspended(strategy);

      let events: NewEvent[] = [];
      if (!module) {
        events = [compileFailureEvent(strategy, error ?? '')];
      } else if (waitsFor) {
        if (isNewWait) events = [{ level: 'warn', label: 'WAIT', message: waitsFor.text }];
      } else if (isDue) {
        const { state } = saved;
        const occasion = { owner, context, schedule, cadence, evaluationKey, state };
        events = runOnce(entry, module, occasion);
      }
      entry.consoleEvents = appendEvents(
        entry.consoleEvents,
        events,
        strategy,
        context,
        consoleLength,
      );

      return {
        strategy,
        context,
        timing: { cadence, barSize, triggerTimes: listTriggerTimes(spec) },
        report: entry.report,
        compilationError: error,
        waitsFor,
        waitsSince: entry.waitsSince,
        lateRun: entry.lateTriggers.getLateRun(),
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
