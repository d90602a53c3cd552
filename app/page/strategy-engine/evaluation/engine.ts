import type { ClientStrategyDocument } from '../../../shared/client-strategies';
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
import {
  buildEvaluationKey,
  buildStateKey,
  isIntradayStrategy,
  resolveEvaluationBarSize,
} from './keys';
import { createLateTriggers } from './late-triggers';
import { createModuleKeeper, type ModuleKeeper } from './module-keeper';
import { createOverrunWatch } from './overruns';
import { createOwnContext } from './own-context';
import { findMissingBars, listRequiredBarSizes } from './required-bars';
import { failedReport, runStrategyEvaluation } from './run-evaluation';
import { isLate, listStartedTriggers, resolveStrategySchedule } from './schedule';

/** What is kept of one strategy on one symbol. */
interface Standing {
  strategyId: string;
  state: Record<string, unknown>;
  consoleEvents: StrategyConsoleEvent[];
  report: StrategyEvaluationReport | null;
  /** The moment that called for the report. */
  evaluationKey: string | null;
  lastEvaluatedAt: string | null;
  waitsFor: string | null;
  waitsSince: string | null;
  lateTriggers: ReturnType<typeof createLateTriggers>;
}

const nothingYet = (): Omit<Standing, 'strategyId' | 'evaluationKey' | 'lateTriggers'> => ({
  state: {},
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
  /** For each symbol on which it runs. */
  stateKeys: Map<string, string>;
}

export interface EvaluationInputs {
  /** One for each symbol. */
  contexts: readonly StrategyContext[];
  strategies: readonly ClientStrategyDocument[];
  scope: RunScopeOptions;
}

function haveSameItems(first: readonly unknown[], second: readonly unknown[]): boolean {
  return first.length === second.length && first.every((item, index) => item === second[index]);
}

/**
 * Answers where each strategy stands on each symbol, evaluating those for which the moment has
 * changed. Everything that it remembers between calls is gone with it.
 */
export function createEvaluationEngine(now: () => number = Date.now) {
  const standings = new Map<string, Standing>();
  const overruns = createOverrunWatch(now);
  const modules = createModuleKeeper();
  let contexts: readonly StrategyContext[] = [];
  let strategies: readonly ClientStrategyDocument[] = [];
  let scopeKey = '';
  let prepared: PreparedStrategy[] = [];
  let consoleLength = 0;
  let day = '';
  let evaluations: ClientStrategyEvaluation[] = [];

  return function evaluate(inputs: EvaluationInputs): ClientStrategyEvaluation[] {
    const symbols = [...new Set(inputs.contexts.map(({ symbol }) => symbol))].sort();
    const { selectedSymbol, watchlistSymbols } = inputs.scope;
    const newScopeKey = JSON.stringify([symbols, selectedSymbol, watchlistSymbols]);
    const isSamePlan = newScopeKey === scopeKey && haveSameItems(inputs.strategies, strategies);
    if (isSamePlan && haveSameItems(inputs.contexts, contexts)) return evaluations;
    scopeKey = newScopeKey;
    ({ strategies, contexts } = inputs);
    const isNewDay = beginDay();
    if (!isSamePlan || isNewDay) {
      prepared = prepare(symbols, inputs, modules);
      const pairs = prepared.reduce((sum, { stateKeys }) => sum + stateKeys.size, 0);
      consoleLength = consoleLengthFor(pairs);
    }
    evaluations = contexts.flatMap((context) =>
      prepared.flatMap((strategy) => {
        const stateKey = strategy.stateKeys.get(context.symbol);
        return stateKey === undefined ? [] : place(strategy, context, stateKey);
      }),
    );
    return evaluations;
  };

  /**
   * Intraday strategies begin every day with an empty state and console, and with their code as it
   * was written. Answers whether a day has begun.
   */
  function beginDay(): boolean {
    const newest =
      contexts
        .map(({ schedule }) => schedule.dateEt)
        .sort()
        .at(-1) ?? '';
    if (newest <= day) return false;
    day = newest;
    modules.keepOnly(strategies.filter((strategy) => !isIntradayStrategy(strategy)));
    const listed = new Map(strategies.map((strategy) => [strategy.id, strategy]));
    for (const [stateKey, standing] of standings) {
      const strategy = listed.get(standing.strategyId);
      standing.lateTriggers.beginDay();
      if (!strategy) standings.delete(stateKey);
      // The moment stays: what was judged yesterday evening isn't judged again after midnight.
      else if (isIntradayStrategy(strategy)) Object.assign(standing, nothingYet());
    }
    return true;
  }

  function place(
    { compiled, evaluationBarSize, requiredBarSizes }: PreparedStrategy,
    context: StrategyContext,
    stateKey: string,
  ): ClientStrategyEvaluation {
    const { strategy, module, error = null } = compiled;
    let standing = standings.get(stateKey);
    if (!standing) {
      const lateTriggers = createLateTriggers();
      standing = { strategyId: strategy.id, evaluationKey: null, lateTriggers, ...nothingYet() };
      standings.set(stateKey, standing);
    }
    const waitsFor = findMissingBars(context, strategy.contextSymbols ?? [], requiredBarSizes);
    const { state, lateTriggers } = standing;
    const spec = module?.metadata?.schedule;
    const started = listStartedTriggers(spec, context.schedule, state);
    if (waitsFor) lateTriggers.noteWait(started);
    const lateKeys = lateTriggers.list(started, strategy, context);
    const schedule = resolveStrategySchedule(spec, context.schedule, state, lateKeys);
    const evaluationKey = buildEvaluationKey(context, schedule, evaluationBarSize, module);
    const told = standing.consoleEvents;
    const isNewWait = waitsFor !== standing.waitsFor;
    standing.waitsFor = waitsFor;
    standing.waitsSince = waitsFor && (standing.waitsSince ?? context.runtime.generatedAt);
    if (!module) {
      const event = compileFailureEvent(strategy, error ?? '');
      standing.consoleEvents = appendEvents(told, [event], strategy, context, consoleLength);
    } else if (waitsFor) {
      if (isNewWait) {
        const event = { level: 'warn', label: 'WAIT', message: waitsFor } as const;
        standing.consoleEvents = appendEvents(told, [event], strategy, context, consoleLength);
      }
    } else if (schedule.shouldEvaluate && evaluationKey !== standing.evaluationKey) {
      const { currentTrigger } = schedule;
      const report = run(strategy, module, context, schedule, state);
      if (currentTrigger) {
        report.isLate = isLate(currentTrigger);
        lateTriggers.noteRun(currentTrigger.key);
      }
      const events = evaluationEvents(strategy, context, schedule, report, state);
      standing.consoleEvents = appendEvents(told, events, strategy, context, consoleLength);
      standing.state = report.nextState;
      standing.report = report;
      standing.evaluationKey = evaluationKey;
      standing.lastEvaluatedAt = context.runtime.generatedAt;
    }
    const { report, consoleEvents, lastEvaluatedAt, waitsSince } = standing;
    return {
      strategy,
      context,
      report,
      compilationError: error,
      waitsFor,
      waitsSince,
      lateRun: lateTriggers.getLateRun(),
      lastEvaluatedAt,
      // That of the report, however the moment has moved on: it tells one match from the next.
      evaluationKey: standing.evaluationKey ?? evaluationKey,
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
    if (overruns.isResting(strategy)) {
      return failedReport(module, state, 'Strategy code keeps running over its time and rests.');
    }
    const ownContext = createOwnContext(context, readParameters(strategy, module), schedule);
    const report = runStrategyEvaluation(module, ownContext, state);
    overruns.note(strategy, report.durationMs);
    return report;
  }
}

/** Compiles the active strategies that run on one of the symbols. */
function prepare(
  symbols: string[],
  { strategies, scope }: EvaluationInputs,
  modules: ModuleKeeper,
): PreparedStrategy[] {
  return strategies.flatMap((strategy) => {
    const onSymbols = symbols.filter(createRunScopeTest(strategy, scope));
    if (strategy.status !== 'active' || onSymbols.length === 0) return [];
    const compiled = modules.compile(strategy);
    return {
      compiled,
      evaluationBarSize: resolveEvaluationBarSize(strategy, compiled.module),
      requiredBarSizes: listRequiredBarSizes(strategy, compiled.module),
      stateKeys: new Map(onSymbols.map((symbol) => [symbol, buildStateKey(strategy, symbol)])),
    };
  });
}

/** The document's parameters, or those that the module declares. */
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
