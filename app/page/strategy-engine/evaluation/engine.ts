import { compareBarSizes } from '../../../shared/bar-sizes';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { CodedText } from '../../../shared/coded-texts';
import { createRunScopeTest, type RunScopeOptions } from '../../../shared/run-scope';
import type { StrategyContext, StrategySchedule } from '../../../shared/strategy-context';
import type {
  ClientStrategyEvaluation,
  StrategyConsoleEvent,
  StrategyEvaluationReport,
} from '../../../shared/strategy-evaluations';
import type { CompiledClientStrategy } from '../compiler';
import { copyPlainData } from '../plain-data';
import type { StrategyModule } from '../types';
import {
  appendEvents,
  compileFailureEvent,
  consoleLengthFor,
  evaluationEvents,
} from './console-events';
import { followEarlyClose } from './early-close';
import {
  buildEvaluationKey,
  buildStateKey,
  isDueToday,
  isIntradayStrategy,
  resolveCadence,
  resolveEvaluationBarSize,
} from './keys';
import { createLateTriggers, findMissingAccount, findMissingPrice } from './late-triggers';
import { createModuleCache, type ModuleCache } from './module-cache';
import { createTimeoutGuard } from './timeout-guard';
import { createStrategyContext } from './strategy-context';
import { findMissingBars, listRequiredBarSizes } from './required-bars';
import { failedReport, runStrategyEvaluation } from './run-evaluation';
import { isLate, listStartedTriggers, listTriggerTimes, resolveStrategySchedule } from './schedule';
import { createStateMemory, type StateStorage } from './state-memory';

/** Data of one strategy on one symbol. */
interface EngineEntry {
  strategyId: string;
  consoleEvents: StrategyConsoleEvent[];
  report: StrategyEvaluationReport | null;
  /** Key of the evaluation that produced the report. */
  evaluationKey: string | null;
  lastEvaluatedAt: string | null;
  waitsFor: CodedText | null;
  waitsSince: string | null;
  lateTriggers: ReturnType<typeof createLateTriggers>;
  /** The last round in which the strategy was evaluated. */
  checkedIn: number;
}

const blankEntry = (): Omit<
  EngineEntry,
  'strategyId' | 'evaluationKey' | 'lateTriggers' | 'checkedIn'
> => ({
  consoleEvents: [],
  report: null,
  lastEvaluatedAt: null,
  waitsFor: null,
  waitsSince: null,
});

interface PreparedStrategy {
  compiled: CompiledClientStrategy;
  evaluationBarSize: string;
  requiredBarSizes: string[];
  /** By symbol. */
  stateKeys: Map<string, string>;
}

export interface EvaluationInputs {
  /** One per symbol. */
  contexts: readonly StrategyContext[];
  strategies: readonly ClientStrategyDocument[];
  scope: RunScopeOptions;
}

function haveSameItems(first: readonly unknown[], second: readonly unknown[]): boolean {
  return first.length === second.length && first.every((item, index) => item === second[index]);
}

export interface EngineOptions {
  /** Keeps the strategies' states. Without it, they last as long as the engine. */
  storage?: StateStorage;
  /** For alerts: runs them on each one-minute bar, even if they ask for longer ones. */
  runsEachMinute?: boolean;
}

/**
 * Creates a function that returns the evaluation of each strategy on each symbol, and runs only
 * those whose evaluation key has changed.
 */
export function createEvaluationEngine(
  now: () => number = Date.now,
  { storage, runsEachMinute = false }: EngineOptions = {},
) {
  const entries = new Map<string, EngineEntry>();
  const memory = createStateMemory(storage);
  const timeoutGuard = createTimeoutGuard(now);
  const modules = createModuleCache();
  let contexts: readonly StrategyContext[] = [];
  let strategies: readonly ClientStrategyDocument[] = [];
  let scopeKey = '';
  let prepared: PreparedStrategy[] = [];
  let consoleLength = 0;
  let day = '';
  /** Counts the calls that evaluate: a paused strategy misses some. */
  let round = 0;
  let evaluations: ClientStrategyEvaluation[] = [];

  return function evaluate(inputs: EvaluationInputs): ClientStrategyEvaluation[] {
    const symbols = [...new Set(inputs.contexts.map(({ symbol }) => symbol))].sort();
    const { selectedSymbol, watchlistSymbols } = inputs.scope;
    const newScopeKey = JSON.stringify([symbols, selectedSymbol, watchlistSymbols]);
    const isSamePlan = newScopeKey === scopeKey && haveSameItems(inputs.strategies, strategies);
    if (isSamePlan && haveSameItems(inputs.contexts, contexts)) return evaluations;
    scopeKey = newScopeKey;
    ({ strategies, contexts } = inputs);
    round += 1;
    const isNewDay = startNewDay();
    if (!isSamePlan || isNewDay) {
      prepared = prepare(symbols, inputs, modules, runsEachMinute);
      const pairs = prepared.reduce((sum, { stateKeys }) => sum + stateKeys.size, 0);
      consoleLength = consoleLengthFor(pairs);
    }
    evaluations = contexts.flatMap((context) =>
      prepared.flatMap((strategy) => {
        const stateKey = strategy.stateKeys.get(context.symbol);
        return stateKey === undefined ? [] : evaluateStrategy(strategy, context, stateKey);
      }),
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
    modules.keepOnly(strategies.filter((strategy) => !isIntradayStrategy(strategy)));
    const listed = new Map(strategies.map((strategy) => [strategy.id, strategy]));
    memory.startNewDay(day, (id) => listed.has(id) && !isIntradayStrategy(listed.get(id)!));
    for (const [stateKey, entry] of entries) {
      const strategy = listed.get(entry.strategyId);
      if (!strategy) entries.delete(stateKey);
      // Keeps the evaluation key, so that the last bar of the evening isn't evaluated again.
      else if (isIntradayStrategy(strategy)) Object.assign(entry, blankEntry());
    }
    return true;
  }

  function evaluateStrategy(
    { compiled, evaluationBarSize, requiredBarSizes }: PreparedStrategy,
    context: StrategyContext,
    stateKey: string,
  ): ClientStrategyEvaluation {
    const { strategy, module, error = null } = compiled;
    let entry = entries.get(stateKey);
    if (!entry) {
      const lateTriggers = createLateTriggers();
      entry = {
        strategyId: strategy.id,
        evaluationKey: null,
        lateTriggers,
        checkedIn: 0,
        ...blankEntry(),
      };
      entries.set(stateKey, entry);
    }
    const { lateTriggers } = entry;
    const state = memory.get(stateKey);
    const spec = followEarlyClose(module?.metadata?.schedule, context);
    const started = listStartedTriggers(spec, context, state);
    const isNext = entry.checkedIn === round - 1;
    lateTriggers.recordCheck(started, spec, strategy, context, isNext);
    entry.checkedIn = round;
    const lateKeys = lateTriggers.list(started, strategy, context);
    const schedule = resolveStrategySchedule(spec, context, state, lateKeys);
    const waitsFor =
      findMissingAccount(strategy, context, schedule.isTriggerWindow) ??
      findMissingBars(context, strategy.contextSymbols ?? [], requiredBarSizes) ??
      findMissingPrice(strategy, context, schedule.isTriggerWindow);
    if (waitsFor) lateTriggers.recordWait(started);
    const evaluationKey = buildEvaluationKey(context, schedule, evaluationBarSize, module);
    const events = entry.consoleEvents;
    const isNewWait = waitsFor?.text !== entry.waitsFor?.text;
    entry.waitsFor = waitsFor;
    entry.waitsSince = waitsFor && (entry.waitsSince ?? context.runtime.generatedAt);
    if (!module) {
      const event = compileFailureEvent(strategy, error ?? '');
      entry.consoleEvents = appendEvents(events, [event], strategy, context, consoleLength);
    } else if (waitsFor) {
      if (isNewWait) {
        const event = { level: 'warn', label: 'WAIT', message: waitsFor.text } as const;
        entry.consoleEvents = appendEvents(events, [event], strategy, context, consoleLength);
      }
    } else if (
      schedule.shouldEvaluate &&
      evaluationKey !== entry.evaluationKey &&
      isDueToday(context, schedule, evaluationBarSize, module)
    ) {
      const { currentTrigger } = schedule;
      const stateRun = {
        strategyId: strategy.id,
        stateKey,
        evaluationKey,
        day: context.schedule.dateEt,
        // Otherwise the order's approval would appear in one window only.
        isShared: strategy.definition?.executionMode === 'live',
      };
      const before = memory.startRun(stateRun);
      const report = run(strategy, module, context, schedule, before);
      memory.endRun(stateRun, before, report.nextState);
      if (currentTrigger) {
        report.isLate = isLate(currentTrigger);
        lateTriggers.recordRun(currentTrigger.key);
      }
      const added = evaluationEvents(strategy, context, schedule, report, before);
      entry.consoleEvents = appendEvents(events, added, strategy, context, consoleLength);
      entry.report = report;
      entry.evaluationKey = evaluationKey;
      entry.lastEvaluatedAt = context.runtime.generatedAt;
    }
    const { report, consoleEvents, lastEvaluatedAt, waitsSince } = entry;
    return {
      strategy,
      context,
      timing: {
        cadence: resolveCadence(module, schedule),
        barSize: evaluationBarSize,
        triggerTimes: listTriggerTimes(spec),
      },
      report,
      compilationError: error,
      waitsFor,
      waitsSince,
      lateRun: lateTriggers.getLateRun(),
      lastEvaluatedAt,
      // The key of the report, even if the current one has changed: it identifies the match.
      evaluationKey: entry.evaluationKey ?? evaluationKey,
      stateKey,
      consoleEvents,
    };
  }

  function run(
    strategy: ClientStrategyDocument,
    module: StrategyModule,
    context: StrategyContext,
    schedule: StrategySchedule,
    state: Record<string, unknown>,
  ): StrategyEvaluationReport {
    if (timeoutGuard.isSuspended(strategy)) {
      return failedReport(module, state, 'Strategy code keeps running over its time and rests.');
    }
    const ownContext = createStrategyContext(context, readParameters(strategy, module), schedule);
    const report = runStrategyEvaluation(module, ownContext, state);
    timeoutGuard.recordRun(strategy, report.durationMs);
    return report;
  }
}

/** Compiles the active strategies that run on one of the symbols. */
function prepare(
  symbols: string[],
  { strategies, scope }: EvaluationInputs,
  modules: ModuleCache,
  runsEachMinute: boolean,
): PreparedStrategy[] {
  return strategies.flatMap((strategy) => {
    const onSymbols = symbols.filter(createRunScopeTest(strategy, scope));
    if (strategy.status !== 'active' || onSymbols.length === 0) return [];
    const compiled = modules.compile(strategy);
    const barSize = resolveEvaluationBarSize(strategy, compiled.module);
    return {
      compiled,
      evaluationBarSize:
        runsEachMinute && compareBarSizes(barSize, '1 min') > 0 ? '1 min' : barSize,
      requiredBarSizes: listRequiredBarSizes(strategy, compiled.module),
      stateKeys: new Map(onSymbols.map((symbol) => [symbol, buildStateKey(strategy, symbol)])),
    };
  });
}

/** Returns the document's parameters, or else those that the module declares. */
function readParameters(
  { definition }: ClientStrategyDocument,
  { metadata }: StrategyModule,
): Record<string, unknown> {
  const parameters = definition?.parameters ?? metadata?.parameters;
  if (!Array.isArray(parameters)) return {};
  return Object.fromEntries(
    parameters
      .filter((parameter) => parameter?.key)
      .map(({ key, value }) => [key, copyPlainData(value)]),
  );
}
