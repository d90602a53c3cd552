import type { PromptRunner } from '../ai_service';
import type { HistoricalBarsSource } from '../market_data';
import type { RealtimeNewsFeedListing } from '../realtime_news';
import type { ResearchConfig } from './config';

export interface ResearchServices {
  config: ResearchConfig;
  marketData: HistoricalBarsSource;
  aiIntegrationService: PromptRunner;
  readRealtimeNewsFeedItems: (request: {
    limit: number;
  }) => Pick<RealtimeNewsFeedListing, 'updatedAt' | 'items'>;
  /** Asked at each fetch: the port may be found only while the app runs. */
  getIbAddress: () => { host: string; port: number };
  getInterpreters?: () => string[];
}
