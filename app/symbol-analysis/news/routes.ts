/*
 * Answers news requests from the cache where possible and otherwise has the news researched and
 * cached. `cacheOnly` forbids research, and without it `forceRefresh` or a stale entry demands it.
 * Each reply carries a `cache` part, made for that reply alone, that tells where the news came
 * from and when they expire.
 */
import type { Express } from 'express';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import { explainFailure } from '../../shared/errors';
import type { NewsCatalystReply } from '../../shared/news-catalysts';
import { isRecent } from '../../shared/recency';
import { getNewsCacheTtlMs } from '../config';
import { cacheNews, readCachedNews } from './news-cache';
import { readNewsRequest } from './request';
import { researchNews, type NewsResearchOptions } from './research-news';

const logger = createLogger('AINews');

export function registerNewsRoute(application: Express, options: NewsResearchOptions): void {
  application.post('/api/ai/news-catalyst', async ({ body }, reply) => {
    const request = readNewsRequest(body);
    const { symbol, forceRefresh, cacheOnly } = request;
    const ttlMs = getNewsCacheTtlMs();
    // A `fetchedAt` of null means that there are no news, which are then neither stale nor given
    // an expiry time. With a limit of 12 hours, news fetched at 08:00 expire at 20:00.
    const describeCache = (
      fetchedAt: number | null,
      fromCache: boolean,
    ): NewsCatalystReply['cache'] => ({
      fromCache,
      isStale: fetchedAt !== null && !isRecent(fetchedAt, ttlMs, Date.now()),
      forceRefresh,
      cacheOnly,
      expiresAt: fetchedAt === null ? null : new Date(fetchedAt + ttlMs).toISOString(),
      ttlMs,
    });

    // Read even with `forceRefresh`, because `cacheOnly` takes precedence and may need the entry.
    const cached = await readCachedNews(request);
    if (cached) {
      const cache = describeCache(cached.fetchedAt, true);
      // With `cacheOnly`, even stale news are returned, marked by `isStale`.
      if (cacheOnly || !(forceRefresh || cache.isStale)) {
        reply.json({ ...cached.bundle, cache });
        return;
      }
    } else if (cacheOnly) {
      const error = 'No cached AI news/catalyst bundle available';
      const cache = describeCache(null, false);
      reply.status(404).json({ success: false, symbol, error, cache });
      return;
    }

    try {
      const bundle = await researchNews(request, options);
      // Awaited before the reply, so that a repeated request finds the file. A failed write is
      // only logged and doesn't cost the user the news.
      await cacheNews(request, bundle);
      reply.json({ ...bundle, cache: describeCache(Date.now(), false) });
    } catch (failure) {
      const error = 'Failed to fetch AI news/catalyst bundle';
      sendFailure(reply, failure, {
        logger,
        title: 'Failed to fetch news bundle:',
        status: 500,
        body: { error, details: explainFailure(failure) },
      });
    }
  });
}
