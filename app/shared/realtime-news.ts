/** Times are ISO 8601 UTC; unknown text fields are empty. */
export interface RealtimeNewsFeedItem {
  itemUid: string;
  sourceId: string;
  sourceName: string;
  sourceType: string;
  provider: string;
  sourceHandle: string;
  originUrl: string;
  feedUrl: string;
  feedTitle: string;
  entryId: string;
  entryUrl: string;
  title: string;
  summary: string;
  titleHe: string;
  summaryHe: string;
  author: string;
  categories: string[];
  translationLanguage: string;
  translationProvider: string;
  translatedAtUtc: string | null;
  publishedAtUtc: string | null;
  ingestedAtUtc: string | null;
}

export interface RealtimeNewsFeedBrief {
  generatedAtUtc: string | null;
  provider: string;
  model: string | null;
  latestPerFeed: number;
  sourceCount: number;
  itemCount: number;
  overviewMarkdown: string;
  overviewMarkdownHe: string;
}

/** The setup status of the X accounts. */
export interface RealtimeNewsSetupStatus {
  success: boolean;
  state: 'connected' | 'needs_login' | 'error' | 'not_started';
  handles: string[];
  /** The recommended ones. */
  defaultHandles: string[];
  settingsSaved: boolean;
  lastLoginAt: string | null;
  lastCheckedAt: string | null;
  lastError: string | null;
  lastErrorCode: string | null;
  feedTotal: number;
  xFeedTotal: number;
  xSourceCount: number;
  latestXItemAt: string | null;
  updatedAt: string | null;
}

export interface RealtimeNewsFeedRequest {
  /** 1 to 200. */
  limit?: number;
  sourceId?: string;
}

export interface RealtimeNewsFeedReply {
  success: true;
  updatedAt: string | null;
  brief: RealtimeNewsFeedBrief | null;
  total: number;
  limit: number;
  /** Newest first. */
  items: RealtimeNewsFeedItem[];
  setup: RealtimeNewsSetupStatus;
}

/** The output of one run of the news worker. */
export interface RealtimeNewsWorkerRun {
  refreshOutput: string | null;
  refreshStderrTail: string | null;
  refreshInterpreter: string;
  refreshedAt: string;
}

export interface RealtimeNewsRefreshReply extends RealtimeNewsFeedReply, RealtimeNewsWorkerRun {}

/** The accounts to follow, saved before anything else happens. */
export interface RealtimeNewsSetupRequest {
  handles?: string[] | string;
}

export interface XLoginReply extends RealtimeNewsWorkerRun {
  success: true;
  message: string;
  setup: RealtimeNewsSetupStatus;
}
