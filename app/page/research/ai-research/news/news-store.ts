/*
 * Holds one symbol's news result and the request that fills it. A load marks the store as loading,
 * then writes either a result or an error, and the panels subscribed to the store follow.
 */
import type { NewsCatalystReply } from '../../../../shared/news-catalysts';
import { requestErrorDetails, tradingApi } from '../../../foundation/api';
import { createStore } from '../../../foundation/store';
import type { NewsProviderId } from '../types';

const MAX_NEWS_ITEMS = 6;

interface NewsState {
  /** Kept during a refresh, and if one fails. */
  result: NewsCatalystReply | null;
  loading: boolean;
  error: string | null;
}

export type News = ReturnType<typeof createNews>;

/** The AI-scored news catalysts of one symbol. */
export function createNews(symbol: string) {
  const store = createStore<NewsState>({ result: null, loading: false, error: null });

  // A failed request ends in the store's `error` and doesn't reject, so callers can drop the
  // promise with `void`.
  async function loadNewsCatalysts(
    forceRefresh: boolean,
    provider: NewsProviderId,
    companyName?: string,
  ): Promise<void> {
    // Clears the old error at once but leaves `result` alone, so the news stays readable while
    // loading.
    store.set({ loading: true, error: null });
    try {
      const result = await tradingApi.fetchAiNewsCatalyst({
        symbol,
        provider,
        companyName: companyName || undefined,
        forceRefresh,
        maxItems: MAX_NEWS_ITEMS,
      });
      store.set({ result, loading: false });
    } catch (error) {
      store.set({ error: requestErrorDetails(error, 'Failed to load news'), loading: false });
    }
  }

  return { store, loadNewsCatalysts };
}
