export { MarketDataStreamManager, type InternalLiveBarSubscription } from './stream-manager';
