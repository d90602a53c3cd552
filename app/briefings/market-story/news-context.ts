import { createLogger } from '../../platform/logger';
import { readRealtimeNewsFeedBrief, readRealtimeNewsFeedItems } from '../../realtime_news';
import { errorMessage } from '../../shared/errors';

const MAX_HEADLINES = 40;
const MAX_BRIEF_LENGTH = 2000;

const logger = createLogger('MarketStory');

export interface MarketNewsContext {
  headlines: { title: string; source: string | null; publishedAtUtc: string | null }[];
  brief: string | null;
  updatedAt: string | null;
}

/** Never rejects: a story can be written without headlines. */
export function buildMarketNewsContext(): MarketNewsContext {
  try {
    const { items, updatedAt } = readRealtimeNewsFeedItems({ limit: MAX_HEADLINES });
    const headlines = items
      .map(({ title, sourceName, sourceHandle, provider, publishedAtUtc }) => ({
        title: title.trim(),
        source: sourceName || sourceHandle || provider || null,
        publishedAtUtc,
      }))
      .filter(({ title }) => title);
    const brief = readRealtimeNewsFeedBrief()?.overviewMarkdown.slice(0, MAX_BRIEF_LENGTH) || null;
    return { headlines, brief, updatedAt };
  } catch (error) {
    logger.warn('Failed to read news feed:', errorMessage(error, 'unknown reason'));
    return { headlines: [], brief: null, updatedAt: null };
  }
}
