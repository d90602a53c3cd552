import { createLogger } from '../../platform/logger';
import { readRealtimeNewsFeedBrief, readRealtimeNewsFeedItems } from '../../realtime_news';
import { addDays } from '../../shared/calendar-dates';
import { errorMessage } from '../../shared/errors';
import { etDateOf } from '../../shared/market-time';
import { latestTradingDay } from '../../shared/trading-calendar';

const MAX_HEADLINES = 40;
const MAX_BRIEF_LENGTH = 2000;

const logger = createLogger('MarketStory');

export interface MarketNewsContext {
  headlines: { title: string; source: string | null; publishedAtUtc: string | null }[];
  brief: string | null;
  updatedAt: string | null;
}

/**
 * The news since the trading day before, as the feed is only read on request: the agent would take
 * last week's for today's. Never throws, since a story can be written without headlines.
 */
export function buildMarketNewsContext(tradingDate: string): MarketNewsContext {
  const firstDate = latestTradingDay(addDays(tradingDate, -1));
  const isCurrent = (time: string | null) => (etDateOf(time) ?? '') >= firstDate;
  try {
    const { items, updatedAt } = readRealtimeNewsFeedItems({ limit: MAX_HEADLINES });
    const headlines = items
      .filter(({ publishedAtUtc, ingestedAtUtc }) => isCurrent(publishedAtUtc ?? ingestedAtUtc))
      .map(({ title, sourceName, sourceHandle, provider, publishedAtUtc }) => ({
        title: title.trim(),
        source: sourceName || sourceHandle || provider || null,
        publishedAtUtc,
      }))
      .filter(({ title }) => title);
    const brief = readRealtimeNewsFeedBrief();
    const text = brief && isCurrent(brief.generatedAtUtc) ? brief.overviewMarkdown : '';
    return { headlines, brief: text.slice(0, MAX_BRIEF_LENGTH) || null, updatedAt };
  } catch (error) {
    logger.warn('Failed to read news feed:', errorMessage(error, 'unknown reason'));
    return { headlines: [], brief: null, updatedAt: null };
  }
}
