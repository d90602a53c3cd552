export { addToStoredWatchlist } from './list/add-to-stored-watchlist';
export { WatchlistScreen } from './watchlist-screen';
