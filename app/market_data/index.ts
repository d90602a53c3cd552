export type * from './types';
export { createMarketDataProviders, prepareYahooRealtimeStreams } from './providers';
export { MarketDataRouter } from './router';
export { registerMarketDataRoutes } from './routes';
export { MarketDataStreamManager, type InternalLiveBarSubscription } from './stream_manager';
