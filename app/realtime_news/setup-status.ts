/** How far X is set up, judged from the feed, the worker's status and the server's own record. */
import type { AppSettings } from '../app-settings';
import { readJsonRecordSync, replaceFileSync } from '../platform/files';
import type { RealtimeNewsFeedItem, RealtimeNewsSetupStatus } from '../shared/realtime-news';
import { REALTIME_NEWS_DEFAULT_X_HANDLES } from '../shared/settings';
import { isRecord } from '../shared/value-readers';
import { NEWS_FILES, REALTIME_NEWS_FEED_MAX_LIMIT } from './config';
import { countOrZero, findLatestTime, readRealtimeNewsFeedItems, textOrNull } from './feed';
import { getEffectiveRealtimeNewsXHandles } from './x-accounts';

export const X_LOGIN_REQUIRED = 'x_login_required';

interface RealtimeNewsSetupMeta {
  lastLoginAt?: string;
  lastError: string | null;
  lastErrorCode: string | null;
}

export type RealtimeNewsWorkerXStatus = ReturnType<typeof extractRealtimeNewsWorkerXStatus>;

/** What the last attempt reported. All zeros while the worker runs, or when it wrote nothing. */
export function extractRealtimeNewsWorkerXStatus() {
  const file = readJsonRecordSync(NEWS_FILES.workerStatus);
  const x = isRecord(file?.['x']) ? file['x'] : {};
  return {
    exists: file !== null,
    generatedAt: textOrNull(file?.['generated_at_utc']),
    sourceCount: countOrZero(x['source_count']),
    errorCount: countOrZero(x['error_count']),
    itemCount: countOrZero(x['item_count']),
    usableSourceCount: countOrZero(x['usable_source_count']),
    loginRequired: x['login_required'] === true,
    lastError: textOrNull(x['last_error']),
    lastErrorCode: textOrNull(x['last_error_code']),
  };
}

/** Records the outcome of a check that has just ended. Members that aren't given stay. */
export function writeRealtimeNewsSetupMeta(change: RealtimeNewsSetupMeta): void {
  const now = new Date().toISOString();
  const old = readJsonRecordSync(NEWS_FILES.setupMeta);
  const meta = { ...old, lastCheckedAt: now, ...change, updatedAt: now };
  replaceFileSync(NEWS_FILES.setupMeta, `${JSON.stringify(meta, null, 2)}\n`);
}

const isXItem = ({ sourceType, provider, sourceHandle }: RealtimeNewsFeedItem) =>
  sourceHandle !== '' || sourceType === 'selenium_x_search' || provider === 'selenium_chrome';

export function getRealtimeNewsSetupStatus(settings: AppSettings): RealtimeNewsSetupStatus {
  const { handles, isSaved } = getEffectiveRealtimeNewsXHandles(settings);
  const feed = readRealtimeNewsFeedItems({ limit: REALTIME_NEWS_FEED_MAX_LIMIT });
  const xItems = feed.items.filter(isXItem);
  const xSources = new Set(xItems.map(({ sourceId }) => sourceId).filter(Boolean));
  const worker = extractRealtimeNewsWorkerXStatus();
  const meta = readJsonRecordSync(NEWS_FILES.setupMeta) ?? {};
  const lastError = textOrNull(meta['lastError']) ?? worker.lastError;
  const lastErrorCode = textOrNull(meta['lastErrorCode']) ?? worker.lastErrorCode;

  function findState(): RealtimeNewsSetupStatus['state'] {
    if (xItems.length || worker.usableSourceCount > 0 || worker.itemCount > 0) return 'connected';
    if (lastErrorCode === X_LOGIN_REQUIRED || worker.loginRequired) return 'needs_login';
    if (lastError || worker.errorCount > 0) return 'error';
    return isSaved || worker.exists ? 'needs_login' : 'not_started';
  }

  return {
    success: true,
    state: findState(),
    handles,
    defaultHandles: REALTIME_NEWS_DEFAULT_X_HANDLES,
    settingsSaved: isSaved,
    lastLoginAt: textOrNull(meta['lastLoginAt']),
    lastCheckedAt: worker.generatedAt ?? textOrNull(meta['lastCheckedAt']),
    lastError,
    lastErrorCode,
    feedTotal: feed.total,
    xFeedTotal: xItems.length,
    xSourceCount: Math.max(xSources.size, worker.sourceCount),
    latestXItemAt: findLatestTime(xItems.map((item) => item.publishedAtUtc ?? item.ingestedAtUtc)),
    updatedAt: feed.updatedAt,
  };
}

/** The status to show when the real one can't be read. */
export function describeUnreadableSetup(reason: string): RealtimeNewsSetupStatus {
  return {
    success: false,
    state: 'error',
    handles: REALTIME_NEWS_DEFAULT_X_HANDLES,
    defaultHandles: REALTIME_NEWS_DEFAULT_X_HANDLES,
    settingsSaved: false,
    lastLoginAt: null,
    lastCheckedAt: null,
    lastError: reason,
    lastErrorCode: 'setup_status_failed',
    feedTotal: 0,
    xFeedTotal: 0,
    xSourceCount: 0,
    latestXItemAt: null,
    updatedAt: null,
  };
}
