import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { fetchRealtimeNewsFeed } from './news-feed';

/** Loads the news when the news panel opens and when another publisher is chosen. */
export function useNewsFeed(desk: Desk): void {
  const publisherId = useStore(desk.news, (state) => state.selectedPublisherId);
  useEffect(() => {
    void fetchRealtimeNewsFeed(desk);
  }, [desk, publisherId]);
}
