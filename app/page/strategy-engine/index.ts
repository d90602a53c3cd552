export type { StrategyContextInput, SymbolInput, WatchItemSnapshot } from './context/context-input';
export type { StrategyModule, StrategyModuleMetadata } from './types';
export { compileClientStrategies, type CompiledClientStrategy } from './compiler';
export { compileClientStrategyCode } from './compiler/compile-code';
export { buildStrategyContext } from './context/build-context';
export { atrWilder, realizedVolatilityPct } from './indicators/indicators';
export { useClientStrategyEvaluations } from './use-client-strategy-evaluations';
