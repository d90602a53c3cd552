export type { StrategyContextInput, SymbolInput, WatchItemSnapshot } from './context/context-input';
export type { StrategyModule, StrategyModuleMetadata } from './types';
export { compileClientStrategies, type CompiledClientStrategy } from './compiler';
export { compileClientStrategyCode } from './compiler/compile-code';
export { buildStrategyContext } from './context/build-context';
export { atrWilder, ema, realizedVolatilityPct, rsi, vwap } from './indicators/indicators';
export { RunningAtr, RunningEma, RunningRsi, RunningVwap } from './indicators/running';
export { useClientStrategyEvaluations } from './use-client-strategy-evaluations';
export * from './bar-spikes';
export {
  useClientStrategyExecution,
  type ClientStrategyExecutionOptions,
} from './execution/use-client-strategy-execution';
export {
  readPreLiveRiskLimits,
  subscribePreLiveRiskLimits,
  usePreLiveRiskLimits,
  type PreLiveRiskLimits,
} from './safety/risk-limits';
export type { SignalDetails, SignalLogEntry, SignalType } from './signal-log/signal-log';
export { useSignalLog } from './signal-log/use-signal-log';
export {
  pullClientStrategies,
  readClientStrategyDocuments,
  subscribeClientStrategyDocuments,
} from './store/strategy-cache';
