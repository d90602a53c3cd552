export { addToStoredWatchlist } from './list/add-to-stored-watchlist';
export { DeskProvider } from './desk/desk-provider';
export { WatchlistScreen } from './watchlist-screen';
export { lastPriceTime, mergeLiveBar, mergeLivePrice } from './bars/live-bars';
export { currentTradingDate } from './market-day';
export { readSelectedSymbol } from './list/stored-watchlist';
