import { useLiveConnection } from '../connection/use-live-connection';
import { useStoredWatchlist } from '../list/use-stored-watchlist';
import { useBackgroundSnapshots } from '../quotes/use-background-snapshots';
import { useLiveQuotes } from '../quotes/use-live-quotes';
import type { Desk } from './desk';

/**
 * All that happens by itself on the home screen, each module's part after those that it builds on.
 * It draws nothing, so it may follow everything.
 */
export function DeskWork({ desk }: { desk: Desk }) {
  useLiveConnection(desk);
  useStoredWatchlist(desk);
  useLiveQuotes(desk);
  useBackgroundSnapshots(desk);
  return null;
}
