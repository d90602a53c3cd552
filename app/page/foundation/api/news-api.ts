import type {
  RealtimeNewsFeedReply,
  RealtimeNewsFeedRequest,
  RealtimeNewsRefreshReply,
  RealtimeNewsSetupRequest,
  RealtimeNewsSetupStatus,
  XLoginReply,
} from '../../../shared/realtime-news';
import { apiHttp } from './api-http';
import { logged } from './logged';

const feedPath = '/api/realtime-news-feed';

/** Long enough for the user to sign in manually in a separate window. */
const SIGN_IN_TIMEOUT_MS = 900_000;

export function getRealtimeNewsFeed(
  query: RealtimeNewsFeedRequest = {},
): Promise<RealtimeNewsFeedReply> {
  return logged('Error fetching realtime news feed:', apiHttp.get(feedPath, { query }));
}

export function refreshRealtimeNewsFeed(
  request: RealtimeNewsFeedRequest = {},
): Promise<RealtimeNewsRefreshReply> {
  return logged(
    'Error refreshing realtime news feed:',
    apiHttp.post(`${feedPath}/refresh`, request),
  );
}

export function getRealtimeNewsSetup(): Promise<RealtimeNewsSetupStatus> {
  return apiHttp.get(`${feedPath}/setup`);
}

export function saveRealtimeNewsSetup(
  request: RealtimeNewsSetupRequest,
): Promise<RealtimeNewsSetupStatus> {
  return apiHttp.put(`${feedPath}/setup`, request);
}

export function openXLoginForNewsCatalyst(
  request: RealtimeNewsSetupRequest = {},
): Promise<XLoginReply> {
  return apiHttp.post(`${feedPath}/x-login`, request, { timeoutMs: SIGN_IN_TIMEOUT_MS });
}
