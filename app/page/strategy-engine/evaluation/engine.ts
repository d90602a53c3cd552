import { compareBarSizes } from '../../../shared/bar-sizes';
import type { CodedText } from '../../../shared/coded-texts';
import type { StrategyContext } from '../../../shared/strategy-context';
import type {
  ClientStrategyEvaluation,
  StrategyConsoleEvent,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';
import { findHolding } from '../memory/holding';
import {
  createStateMemory,
  listChangedKeys,
  stateKeyOf,
  type StateMemory,
} from '../memory/state-memory';
import type { StrategyPlan } from '../types';
import {
  appendEvents,
  compileFailureEvent,
  consoleLengthFor,
  evaluationEvents,
} from './console-events';
import { followEarlyClose } from './early-close';
import {
  buildEvaluationKey,
  followsPrices,
  isDueToday,
  isIntradayStrategy,
  resolveCadence,
  resolveEvaluationBarSize,
} from './keys';
import { createLateTriggers } from './late-triggers';
import { createModuleCache, type CachedModule, type ModuleCache } from './module-cache';
import { findMissingBars, listRequiredBarSizes } from './required-bars';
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

/** The last run of a strategy on one symbol. */
interface LastRun {
  report: StrategyEvaluationReport | null;
  evaluationKey: string | null;
  lastEvaluatedAt: string | null;
}

/** Data of one strategy on one symbol. */
interface EngineEntry extends LastRun {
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

const noRun: LastRun = { report: null, evaluationKey: null, lastEvaluatedAt: null };
const noWait = { waitsFor: null, waitsSince: null };

interface PreparedStrategy extends CachedModule, Pick<StrategyPlan, 'exitsOnly'> {
  symbols: ReadonlySet<string>;
  evaluationBarSize: string;
  requiredBarSizes: string[];
}

export interface EvaluationInputs {
  /** One per symbol. */
  contexts: readonly StrategyContext[];
  /** Of all stored strategies: the states of others are dropped. */
  plans: readonly StrategyPlan[];
}

function haveSameItems(first: readonly unknown[], second: readonly unknown[]): boolean {
  return first.length === second.length && first.every((item, index) => item === second[index]);
}

export interface EngineOptions {
  /** Keeps the strategies' states. By default they last as long as the engine. */
  memory?: StateMemory;
  /** For alerts: runs them on each one-minute bar, even if they ask for longer ones. */
  runsEachMinute?: boolean;
}

/**
 * Creates a function that returns the evaluation of each strategy on each symbol, and runs only
 * those whose evaluation key has changed.
 */
export function createEvaluationEngine(
  now: () => number = Date.now,
  { memory = createStateMemory(), runsEachMinute = false }: EngineOptions = {},
) {
  const entries = new Map<string, EngineEntry>();
  const timeoutGuard = createTimeoutGuard(now);
  const modules = createModuleCache();
  let contexts: readonly StrategyContext[] = [];
  let plans: readonly StrategyPlan[] = [];
  let prepared: PreparedStrategy[] = [];
  let consoleLength = 0;
  let day = '';
  /** Counts the calls that evaluate: a paused strategy misses some. */
  let round = 0;
  let evaluations: ClientStrategyEvaluation[] = [];

  return function evaluate(inputs: EvaluationInputs): ClientStrategyEvaluation[] {
    const areSamePlans = haveSameItems(inputs.plans, plans);
    if (areSamePlans && haveSameItems(inputs.contexts, contexts)) return evaluations;
    ({ plans, contexts } = inputs);
    round += 1;
    const isNewDay = startNewDay();
    if (!areSamePlans || isNewDay) {
      memory.endChecks(
        plans
          .filter(({ strategy }) => strategy.status !== 'active')
          .map(({ strategy }) => strategy.id),
      );
      prepared = plans.flatMap((plan) => prepare(plan, modules, runsEachMinute));
      const pairs = prepared.reduce((sum, { symbols }) => sum + symbols.size, 0);
      consoleLength = consoleLengthFor(pairs);
    }
    evaluations = contexts.flatMap((context) =>
      prepared
        .filter(({ symbols }) => symbols.has(context.symbol))
        .map((strategy) => evaluateStrategy(strategy, context)),
    );
    return evaluations;
  };

  /**
   * Every day, intraday strategies start with an empty state and console, and with the initial
   * variables of their code. Returns whether a new day has begun.
   */
  function startNewDay(): boolean {
    const newest =
      contexts
        .map(({ schedule }) => schedule.dateEt)
        .sort()
        .at(-1) ?? '';
    if (newest <= day) return false;
    day = newest;
    const strategies = plans.map(({ strategy }) => strategy);
    modules.keepOnly(strategies.filter((strategy) => !isIntradayStrategy(strategy)));
    memory.startNewDay(day, strategies);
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
    return true;
  }

  /** Whether new code repeats the present bar depends on what the memory still knows of it. */
  function findEntry(stateKey: string, strategyId: string, rules: string): EngineEntry {
    const entry = entries.get(stateKey) ?? {
      strategyId,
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
    return entry;
  }

  function evaluateStrategy(
    { compiled, rules, evaluationBarSize, requiredBarSizes, exitsOnly }: PreparedStrategy,
    shared: StrategyContext,
  ): ClientStrategyEvaluation {
    const { strategy, module, error = null } = compiled;
    const context = revealShares(shared, strategy.id);
    const { symbol } = context;
    const today = context.schedule.dateEt;
    const owner = { strategy, symbol, account: canTrade(strategy) ? context.accountName : null };
    const stateKey = stateKeyOf(owner);
    const entry = findEntry(stateKey, strategy.id, rules);
    const { lateTriggers } = entry;
    const lacksAccount = canTrade(strategy) && !owner.account;
    // It may have taken a position for none.
    if (entry.lacksAccount && !lacksAccount) Object.assign(entry, noRun, { lacksAccount });
    const isExitOnly = exitsOnly.includes(symbol);
    // The shares that it looks after may be in another account.
    const isConcerned = !isExitOnly || memory.hasEntered(owner);
    if (!isConcerned) Object.assign(entry, noRun);
    const holding =
      canTrade(strategy) && isConcerned ? findHolding(strategy.id, context) : undefined;
    const spec = followEarlyClose(module?.metadata?.schedule, context);
    const { saved, elsewhere, isBehind } = memory.recall(owner, {
      today,
      isIntraday: isIntradayStrategy(strategy),
      rules,
      listTriggersToCome: () => listTriggersToCome(spec, context.schedule.currentSecondsEt),
      holding,
      convert: (state, factor) => convertAfterSplit(module, state, factor),
    });
    const accountGap = findAccountGap(strategy, context, elsewhere);

    const started = listStartedTriggers(spec, context, saved.state);
    const check = { holding, context, spec, started, accountGap };
    const isNext = entry.checkedIn === round - 1;
    const checkedAt = lateTriggers.recordCheck(check, isNext, saved.checkedAt);
    if (checkedAt) memory.noteCheck(owner, checkedAt);
    entry.checkedIn = round;
    const schedule = resolveStrategySchedule(spec, context, saved.state, lateTriggers.list(check));
    const waitsFor =
      (accountGap?.isOnlyAtTriggers && !schedule.isTriggerWindow ? null : accountGap?.reason) ??
      findMissingBars(context, strategy.contextSymbols ?? [], requiredBarSizes) ??
      findMissingPrice(strategy, context, schedule.isTriggerWindow);
    if (waitsFor) lateTriggers.recordWait(started);
    const isNewWait = waitsFor?.text !== entry.waitsFor?.text;
    entry.waitsFor = waitsFor;
    entry.waitsSince = waitsFor && (entry.waitsSince ?? context.runtime.generatedAt);

    const report = (added: Parameters<typeof appendEvents>[1]) => {
      const { consoleEvents } = entry;
      entry.consoleEvents = appendEvents(consoleEvents, added, strategy, context, consoleLength);
    };
    const cadence = resolveCadence(module, schedule);
    const evaluationKey = buildEvaluationKey(context, schedule, evaluationBarSize, cadence);
    const isDue =
      isConcerned &&
      !isBehind &&
      schedule.shouldEvaluate &&
      (evaluationKey !== entry.evaluationKey || entry.report?.isStopped) &&
      isDueToday(context, schedule, evaluationBarSize, cadence);
    if (!module) {
      report([compileFailureEvent(strategy, error ?? '')]);
    } else if (waitsFor) {
      if (isNewWait) report([{ level: 'warn', label: 'WAIT', message: waitsFor.text }]);
    } else if (isDue && !timeoutGuard.isSuspended(strategy)) {
      const { state } = saved;
      const { currentTrigger } = schedule;
      const { generatedAt } = context.runtime;
      const earlier = memory.findRun(owner, evaluationKey);
      if (earlier) {
        entry.report = restoreReport(earlier, strategy, { rules, state, now: generatedAt });
      } else {
        entry.report = runStrategy(strategy, module, context, schedule, state);
        const { ok, isStopped = false, nextState: after } = entry.report;
        timeoutGuard.recordRun(strategy, isStopped);
        const changedKeys = listChangedKeys(state, after);
        entry.report.asksOnce = changedKeys.length > 0 || currentTrigger !== null;
        entry.report.isLate = currentTrigger
          ? isLate(currentTrigger)
          : memory.hasRunWithoutAccount(owner, evaluationKey);
        // The next price comes at once, and would only repeat what has changed nothing.
        if (ok && (changedKeys.length > 0 || !followsPrices(cadence))) {
          const run = { evaluationKey, at: generatedAt, rules };
          const lastRun = { ...run, report: toSavedReport(entry.report) };
          memory.endRun(owner, today, lastRun, { changedKeys, after });
        }
        report(evaluationEvents(strategy, context, schedule, entry.report, state, changedKeys));
      }
      if (currentTrigger) lateTriggers.recordRun(currentTrigger, entry.report);
      entry.evaluationKey = evaluationKey;
      entry.lacksAccount = lacksAccount;
      entry.lastEvaluatedAt = generatedAt;
    }
    return {
      strategy,
      context,
      timing: {
        cadence,
        barSize: evaluationBarSize,
        triggerTimes: listTriggerTimes(spec),
      },
      report: entry.report,
      compilationError: error,
      waitsFor,
      waitsSince: entry.waitsSince,
      lateRun: lateTriggers.getLateRun(),
      lastEvaluatedAt: entry.lastEvaluatedAt,
      // The key of the report, even if the current one has changed: it identifies the match.
      evaluationKey: entry.evaluationKey ?? evaluationKey,
      stateKey,
      consoleEvents: entry.consoleEvents,
      isExitOnly,
      newRules: saved.rules === undefined || saved.rules === rules ? null : rules,
      split: saved.split ?? null,
    };
  }
}

/** Compiles the strategy if it is active and runs anywhere. */
function prepare(
  plan: StrategyPlan,
  modules: ModuleCache,
  runsEachMinute: boolean,
): PreparedStrategy[] {
  const { strategy, exitsOnly } = plan;
  if (strategy.status !== 'active' || plan.symbols.length === 0) return [];
  const cached = modules.compile(strategy);
  const { module } = cached.compiled;
  const barSize = resolveEvaluationBarSize(strategy, module);
  return [
    {
      ...cached,
      symbols: new Set(plan.symbols),
      exitsOnly,
      evaluationBarSize:
        runsEachMinute && compareBarSizes(barSize, '1 min') > 0 ? '1 min' : barSize,
      requiredBarSizes: listRequiredBarSizes(strategy, module),
    },
  ];
}
