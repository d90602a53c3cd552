import type { PromptRunner } from '../ai_service';
import type { HistoricalBarsSource } from '../market_data';
import type { Interpreters } from '../python-runtime';
import type { RealtimeNewsFeedListing } from '../realtime_news';
import type { ResearchConfig } from './config';

export interface ResearchServices {
  config: ResearchConfig;
  marketData: HistoricalBarsSource;
  aiIntegrationService: PromptRunner;
  readRealtimeNewsFeedItems: (request: {
    limit: number;
  }) => Pick<RealtimeNewsFeedListing, 'updatedAt' | 'items'>;
  /** Called at each fetch, because the port may be detected while the app is running. */
  getIbAddress: () => { host: string; port: number };
  getInterpreters?: () => Interpreters;
}
