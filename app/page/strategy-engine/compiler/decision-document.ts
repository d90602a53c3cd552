import { compareBarSizes, resolveCanonicalBarSize } from '../../../shared/bar-sizes';
import { InvalidInputError } from '../../../shared/errors';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { DecisionIrSpec, IrCondition, IrOperand } from '../../../shared/strategy-decisions';
import type { StrategyEvaluationResult } from '../../../shared/strategy-evaluations';
import { roundHalfAway } from '../indicators/rounding';
import { actions } from '../sdk/actions';
import type { StrategyModule } from '../types';
import { evaluateIrOperand } from './decision-operands';

/** Compiles a list of conditions into a strategy module. */
export function compileDecisionDocument(spec: DecisionIrSpec): StrategyModule {
  if (!Array.isArray(spec.requiredBarSizes)) {
    throw new InvalidInputError('The decision document does not list its required bar sizes.');
  }
  const barSizes = new Set(
    spec.requiredBarSizes.map(resolveCanonicalBarSize).filter((barSize) => barSize !== null),
  );
  const requiredBarSizes = [...barSizes].sort(compareBarSizes);
  if (requiredBarSizes.length === 0) requiredBarSizes.push('1 min');
  return {
    metadata: {
      name: spec.alert?.title || nameDecision(spec, 'monitor'),
      description: spec.thesis,
      version: spec.version,
      requiredBarSizes,
      primaryBarSize: requiredBarSizes[0],
      evaluationCadence: 'bar_close',
      // Copies, because current values are written into them.
      parameters: (spec.parameters ?? []).map((parameter) => ({ ...parameter })),
    },
    evaluate: (context) => evaluateDecisions(spec, context),
  };
}

function nameDecision({ lane }: DecisionIrSpec, rest: string): string {
  return `${lane ? `${lane} ` : ''}decision ${rest}`.trim();
}

function evaluateDecisions(
  spec: DecisionIrSpec,
  context: StrategyContext,
): StrategyEvaluationResult {
  const { lane, horizon, thesis, alert, entry, conditionLogic = 'all' } = spec;
  const conditions = spec.conditions.map((condition) => evaluateCondition(condition, context));
  const matches = conditions.filter((condition) => condition.matched).length;
  const matched = matches > 0 && (conditionLogic === 'any' || matches === conditions.length);

  const { symbol } = context;
  const title = alert?.title || `${symbol} ${nameDecision(spec, '')}`;
  const debug = { lane, horizon, thesis, conditionLogic, conditions };
  if (!matched) {
    const summary = `${symbol} has not matched ${nameDecision(spec, 'conditions yet.')}`;
    return { matched, title, summary, signal: null, actions: [], stateUpdates: {}, debug };
  }

  const summary = alert?.summary || `${symbol} matched ${nameDecision(spec, 'conditions.')}`;
  const direction = entry?.direction;
  const isSignal = entry?.mode === 'signal' && (direction === 'long' || direction === 'short');
  const signal = isSignal ? direction : null;
  return {
    matched,
    title,
    summary,
    signal,
    entry: context.currentPrice ?? context.close,
    actions: [signal ? actions.signal(signal, summary, debug) : actions.alert(summary, debug)],
    stateUpdates: { lastMatchedAt: context.runtime.generatedAt, lastMatchedSymbol: symbol },
    debug,
  };
}

function evaluateCondition(
  { id, label, left, operator, right }: IrCondition,
  context: StrategyContext,
) {
  const read = (previousBar: boolean) =>
    [left, right].map((operand) => evaluateIrOperand(operand, context, previousBar));
  const now = read(false);
  let matched: boolean;
  if (operator === 'crosses_above') {
    matched = hasPreviousValue(left, right) && compare(read(true), 'lte') && compare(now, 'gt');
  } else if (operator === 'crosses_below') {
    matched = hasPreviousValue(left, right) && compare(read(true), 'gte') && compare(now, 'lt');
  } else {
    matched = compare(now, operator);
  }
  const [leftFigure, rightFigure] = now.map((value) => roundHalfAway(value as number));
  return { id, label, operator, left: leftFigure, right: rightFigure, matched };
}

/** Some context values are unknown for the previous bar, so they never cross anything. */
function hasPreviousValue(...operands: IrOperand[]): boolean {
  return operands.every(
    (operand) =>
      operand.type !== 'context' ||
      ['currentPrice', 'lastPrice', 'previousClose', 'volume'].includes(operand.key),
  );
}

function compare([left, right]: unknown[], operator: string): boolean {
  if (typeof left !== 'number' || typeof right !== 'number') return false;
  if (!Number.isFinite(left) || !Number.isFinite(right)) return false;
  switch (operator) {
    case 'gt':
      return left > right;
    case 'gte':
      return left >= right;
    case 'lt':
      return left < right;
    case 'lte':
      return left <= right;
    case 'eq':
      return Math.abs(left - right) < 1e-6;
    default:
      return false;
  }
}
