export { WatchlistScreen } from './watchlist-screen';
