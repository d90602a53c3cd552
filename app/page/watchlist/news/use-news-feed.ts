import { useEffect } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import { fetchRealtimeNewsFeed } from './news-feed';

/** For the news panel: reads the news when it opens and when another publisher is chosen. */
export function useNewsFeed(desk: Desk): void {
  const publisherId = useStore(desk.news, (state) => state.selectedPublisherId);
  useEffect(() => {
    void fetchRealtimeNewsFeed(desk);
  }, [desk, publisherId]);
}
