export {
  readRealtimeNewsFeedBrief,
  readRealtimeNewsFeedItems,
  type RealtimeNewsFeedListing,
} from './feed';
export { registerRealtimeNewsRoutes } from './routes';
