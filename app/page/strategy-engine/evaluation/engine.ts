import { compareBarSizes } from '../../../shared/bar-sizes';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { createStateMemory, type StateMemory } from '../memory/state-memory';
import { haveSameItems } from '../plain-data';
import type { StrategyPlan } from '../types';
import { consoleLengthFor } from './console-events';
import { isIntradayStrategy, resolveEvaluationBarSize } from './keys';
import { createModuleCache, type ModuleCache } from './module-cache';
import { listRequiredBarSizes } from './required-bars';
import { createStrategyEvaluator, type PreparedStrategy } from './strategy-evaluator';

export interface EvaluationInputs {
  /** One per symbol. */
  contexts: readonly StrategyContext[];
  /** Of all stored strategies: the states of others are dropped. */
  plans: readonly StrategyPlan[];
}

export interface EngineOptions {
  /** Keeps the strategies' states. By default they last as long as the engine. */
  memory?: StateMemory;
  /** For alerts: runs them on each one-minute bar, even if they ask for longer ones. */
  runsEachMinute?: boolean;
}

/**
 * Creates a function that returns the evaluation of each strategy on each symbol. With new contexts, it runs
 * those whose evaluation key has changed.
 */
export function createEvaluationEngine(
  now: () => number = Date.now,
  { memory = createStateMemory(), runsEachMinute = false }: EngineOptions = {},
) {
  const evaluator = createStrategyEvaluator(memory, now);
  const modules = createModuleCache();
  let contexts: readonly StrategyContext[] = [];
  let plans: readonly StrategyPlan[] = [];
  let prepared: PreparedStrategy[] = [];
  let day = '';
  let evaluations: ClientStrategyEvaluation[] = [];

  return function evaluate(inputs: EvaluationInputs): ClientStrategyEvaluation[] {
    if (!haveSameItems(inputs.plans, plans)) {
      plans = inputs.plans;
      prepareAll();
    }
    // The time of its context identifies a run and its order. After an edit, the next one comes at once.
    if (haveSameItems(inputs.contexts, contexts)) return evaluations;
    contexts = inputs.contexts;
    if (startNewDay()) prepareAll();
    evaluations = contexts.flatMap((context) =>
      prepared
        .filter(({ symbols }) => symbols.has(context.symbol))
        .map((strategy) => evaluator.evaluate(strategy, context)),
    );
    return evaluations;
  };

  function prepareAll(): void {
    memory.noteStops(plans, now());
    prepared = plans.flatMap((plan) => prepare(plan, modules, runsEachMinute));
    const pairs = prepared.reduce((sum, { symbols }) => sum + symbols.size, 0);
    evaluator.limitConsoles(consoleLengthFor(pairs));
  }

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
    evaluator.startNewDay(strategies);
    return true;
  }
}

/** Compiles the strategy if it runs anywhere. */
function prepare(
  plan: StrategyPlan,
  modules: ModuleCache,
  runsEachMinute: boolean,
): PreparedStrategy[] {
  const { strategy, exitsOnly } = plan;
  if (plan.symbols.length === 0) return [];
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
