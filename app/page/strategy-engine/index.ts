export type { SymbolInput, WatchItemSnapshot } from './context/context-input';
export { compileClientStrategies } from './compiler';
export { compileClientStrategyCode } from './compiler/compile-code';
export { buildStrategyContext } from './context/build-context';
export { atrWilder, ema, realizedVolatilityPct, rsi, vwap } from './indicators/indicators';
export { RunningAtr, RunningEma, RunningRsi, RunningVwap } from './indicators/running';
export { findProblem } from './evaluation/problems';
export { listRequiredBarSizes } from './evaluation/required-bars';
export { useClientStrategyEvaluations } from './use-client-strategy-evaluations';
export { describePassedStop } from './orders/passed-stop';
export { listOwnSymbols, planStrategies } from './plan-strategies';
export { isPriceCurrent } from './price-age';
export { labelAccount } from './strategy-account';
export { openStateMemory } from './memory/open-state-memory';
export type { StrategyPlan } from './types';
export {
  useClientStrategyExecution,
  type StrategyOrders,
} from './execution/use-client-strategy-execution';
export { findReachedLimit } from './execution/refusals';
export { isAccountKnown } from './safety/broker-checks';
export { usePreLiveRiskLimits } from './safety/risk-limits';
export type { SignalDetails, SignalLogEntry } from './signal-log/signal-log';
export { useSignalLog } from './signal-log/use-signal-log';
export {
  pullClientStrategies,
  readClientStrategyDocuments,
  subscribeClientStrategyDocuments,
} from './store/strategy-cache';
