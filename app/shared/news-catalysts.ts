/** The body of POST `/api/ai/news-catalyst`. */
export interface NewsCatalystRequest {
  symbol: string;
  provider?: 'codex' | 'claude';
  companyName?: string;
  /** 1 to 10. */
  maxItems?: number;
  forceRefresh?: boolean;
  /** Returns cached results only, without new research. */
  cacheOnly?: boolean;
}

export interface NewsCatalystItem {
  id: string;
  title: string;
  url: string;
  source: string;
  publishedAt: string;
  publishedAtEt: string;
  /** At the time of the research, so a cached item is older. */
  minutesAgo: number | null;
  catalystType: string;
  relevanceScore: number;
  directionalBias: 'bullish' | 'bearish' | 'mixed' | 'neutral' | 'unclear';
  summary: string;
  whyItMatters: string;
}

export interface NewsCatalystReply {
  success: true;
  items: NewsCatalystItem[];
  primaryCatalystSummary: string;
  riskFlags: string[];
  /** The agent that did the research. */
  tool: string;
  model: string;
  fetchedAtEt: string;
  cache: {
    fromCache: boolean;
    isStale: boolean;
    forceRefresh: boolean;
    cacheOnly: boolean;
    expiresAt: string | null;
    ttlMs: number;
  };
}
