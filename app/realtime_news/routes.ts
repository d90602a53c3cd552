import type { Express, Response } from 'express';
import type { AppSettings } from '../app-settings';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { AppError, errorMessage } from '../shared/errors';
import { firstPresent, isRecord, readRecord, readText } from '../shared/value-readers';
import { NEWS_FILES, WORKER_TIMEOUT_MS } from './config';
import { clampFeedLimit, readRealtimeNewsFeedBrief, readRealtimeNewsFeedItems } from './feed';
import { createRealtimeNewsRefresh } from './refresh';
import { REFRESH_FAILED } from './run-worker';
import {
  describeUnreadableSetup,
  getRealtimeNewsSetupStatus,
  writeRealtimeNewsSetupMeta,
} from './setup-status';
import { saveRealtimeNewsXHandles } from './x-accounts';

const logger = createLogger('RealtimeNews');

const FEED_PATH = '/api/realtime-news-feed';

const emptyFeed = {
  csvPath: NEWS_FILES.items,
  updatedAt: null,
  brief: null,
  total: 0,
  limit: 0,
  items: [],
};

interface RealtimeNewsOptions {
  settings: AppSettings;
  workerTimeoutMs?: number;
}

/** Every reply carries the setup status, so that a page can show its setup card from any of them. */
export function registerRealtimeNewsRoutes(
  application: Express,
  { settings, workerTimeoutMs = WORKER_TIMEOUT_MS }: RealtimeNewsOptions,
): void {
  const runRealtimeNewsFeedRefresh = createRealtimeNewsRefresh(workerTimeoutMs);
  const getSetup = () => getRealtimeNewsSetupStatus(settings);

  function readFeed(fields: Record<string, unknown>) {
    const { sourceId, limit: wanted } = fields;
    const limit = clampFeedLimit(
      typeof wanted === 'number' ? wanted : Number.parseInt(readText(wanted), 10),
    );
    const request = { limit, sourceId: typeof sourceId === 'string' ? sourceId.trim() : '' };
    const { csvPath, updatedAt, total, items } = readRealtimeNewsFeedItems(request);
    const brief = readRealtimeNewsFeedBrief();
    return { success: true, csvPath, updatedAt, brief, total, limit, items, setup: getSetup() };
  }

  /** The error's own message, code and status take precedence over the route's. */
  function sendNewsFailure(
    reply: Response,
    failure: unknown,
    fallback: { error: string; code: string; status?: number },
    rest: object = {},
  ): void {
    const hasStatus = failure instanceof AppError && failure.httpStatus !== 500;
    sendFailure(reply, failure, {
      logger,
      title: fallback.error,
      status: hasStatus ? failure.httpStatus : (fallback.status ?? 500),
      body: {
        error: errorMessage(failure, fallback.error),
        code: (isRecord(failure) && readText(failure['code'])) || fallback.code,
        ...rest,
        setup: getSetup(),
      },
    });
  }

  application.get(`${FEED_PATH}/setup`, (_request, reply) => {
    try {
      reply.json(getSetup());
    } catch (failure) {
      const reason = errorMessage(failure, 'Failed to load realtime news setup.');
      reply.status(500).json(describeUnreadableSetup(reason));
    }
  });

  application.put(`${FEED_PATH}/setup`, ({ body }, reply) => {
    try {
      const handles = firstPresent(readRecord(body), ['handles', 'value', 'X_FOLLOW_USERS']);
      saveRealtimeNewsXHandles(settings, handles);
      writeRealtimeNewsSetupMeta({ lastError: null, lastErrorCode: null });
      reply.json(getSetup());
    } catch (failure) {
      const error = 'Failed to save realtime news setup.';
      sendNewsFailure(reply, failure, { error, code: 'setup_save_failed', status: 400 });
    }
  });

  application.get(FEED_PATH, ({ query }, reply) => {
    try {
      reply.json(readFeed(query));
    } catch (failure) {
      const error = 'Failed to load realtime news feed.';
      sendNewsFailure(reply, failure, { error, code: 'realtime_news_load_failed' }, emptyFeed);
    }
  });

  application.post(`${FEED_PATH}/refresh`, async ({ body }, reply) => {
    try {
      const run = await runRealtimeNewsFeedRefresh();
      reply.json({ ...readFeed(readRecord(body)), ...run });
    } catch (failure) {
      const error = 'Failed to refresh realtime news feed.';
      const rest = { details: detailsOf(failure), ...emptyFeed };
      sendNewsFailure(reply, failure, { error, code: REFRESH_FAILED }, rest);
    }
  });

  application.post(`${FEED_PATH}/x-login`, async ({ body }, reply) => {
    try {
      const fields = readRecord(body);
      if ('handles' in fields) saveRealtimeNewsXHandles(settings, fields['handles']);
      const run = await runRealtimeNewsFeedRefresh({ manualLogin: true });
      const message = 'X login completed and cached locally.';
      reply.json({ success: true, message, ...run, setup: getSetup() });
    } catch (failure) {
      const fallback = { error: 'Failed to complete X login.', code: 'x_login_failed' };
      sendNewsFailure(reply, failure, fallback, { details: detailsOf(failure) });
    }
  });
}

const detailsOf = (failure: unknown) => (failure instanceof AppError && failure.details) || null;
