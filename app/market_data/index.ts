export type * from './types';
export { RealtimeBarAggregator } from './bar-aggregator';
export { normalizeBar, normalizeTick } from './normalizers';
export { createMarketDataProviders, prepareYahooRealtimeStreams } from './providers';
export { MarketDataRouter } from './router';
export { registerMarketDataRoutes } from './routes';
export { parseStreamMessage } from './stream-messages';
export { MarketDataStreamManager, type InternalLiveBarSubscription } from './stream_manager';
