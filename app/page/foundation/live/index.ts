export { useFeedHealth, type FeedHealth } from './feed-health';
export { listen } from './listen';
export { createLiveSubscriptions } from './live-subscriptions';
export {
  answerSignal,
  followPendingSignals,
  pendingSignals,
  reloadPendingSignals,
  showSignalsOf,
  useOpenAccount,
  usePendingSignals,
} from './pending-signals';
