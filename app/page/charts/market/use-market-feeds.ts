/*
 * Two hooks load server data for the market page and hold it in the state of the component that
 * calls them. The overview is requested on mount and then once a minute until unmount, whereas the
 * headlines are requested on mount only.
 */
import { useEffect, useState } from 'react';
import type { MarketOverviewReply } from '../../../shared/market-overview';
import type { RealtimeNewsFeedItem } from '../../../shared/realtime-news';
import { apiHttp, tradingApi } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';

const OVERVIEW_POLL_MS = 60_000;
const MAX_WIRE_ITEMS = 8;

const logger = createLogger('MarketOverview');

/** Polls the market overview. A failed poll keeps the previous one, whose prices have their time. */
export function useMarketOverview() {
  const [overview, setOverview] = useState<MarketOverviewReply | null>(null);
  // Turns true after the first attempt, even a failed one, so a null overview can be told apart
  // from one still loading.
  const [overviewAttempted, setOverviewAttempted] = useState(false);

  useEffect(() => {
    async function poll() {
      try {
        const reply = await apiHttp.get<MarketOverviewReply>('/api/market/overview');
        // An unsuccessful reply is ignored, just like a thrown error, so the last good overview
        // stays.
        if (reply.success) setOverview(reply);
      } catch (error) {
        logger.error('Error loading market overview:', error);
      }
      setOverviewAttempted(true);
    }
    // The interval first fires after a full minute, so the first request is made here.
    void poll();
    const timer = setInterval(() => void poll(), OVERVIEW_POLL_MS);
    return () => clearInterval(timer);
  }, []);

  return { overview, overviewAttempted };
}

interface NewsWire {
  items: RealtimeNewsFeedItem[];
  updatedAt: string | null;
}

/** Loads the latest headlines once. */
export function useNewsWire(): NewsWire {
  const [wire, setWire] = useState<NewsWire>({ items: [], updatedAt: null });

  useEffect(() => {
    tradingApi
      .getRealtimeNewsFeed({ limit: MAX_WIRE_ITEMS })
      .then(({ items, updatedAt }) =>
        setWire({ items: items.filter(({ title }) => title), updatedAt }),
      )
      // The call logs its errors, and the page works without headlines.
      .catch(() => {});
  }, []);

  return wire;
}
