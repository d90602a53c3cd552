export type * from './types';
export { RealtimeBarAggregator } from './bar-aggregator';
export { normalizeBar, normalizeTick } from './normalizers';
export { MarketDataRouter } from './router';
export { registerMarketDataRoutes } from './routes';
export { parseStreamMessage } from './stream-messages';
