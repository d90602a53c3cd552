export { listen } from './listen';
export { createLiveSubscriptions, type LiveSubscriptions } from './live-subscriptions';
export { streamHealth, useIsFeedDown } from './stream-health';
export { addSignal, followPendingSignals, reloadPendingSignals } from './pending-signals';
