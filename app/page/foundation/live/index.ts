export { listen } from './listen';
export { createLiveSubscriptions, type LiveSubscriptions } from './live-subscriptions';
export { streamHealth, useFeedHealth, type FeedHealth } from './stream-health';
export { addSignal, followPendingSignals, reloadPendingSignals } from './pending-signals';
