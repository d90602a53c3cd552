export {
  readRealtimeNewsFeedBrief,
  readRealtimeNewsFeedItems,
  type RealtimeNewsFeedListing,
} from './feed';
