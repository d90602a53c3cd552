import path from 'node:path';
import { resolveCliCommand } from '../ai_service';
import { findBrowser } from '../platform/find-browser';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';
import { REALTIME_NEWS_DEFAULT_X_HANDLES } from '../shared/settings';
import { parseRealtimeNewsXHandles } from '../shared/x-handles';

const workerFolder = path.join(APP_FILES_ROOT, 'realtime_news');
const dataFolder = resolveRuntimeDataPath('realtime_news');

/** The folder of the files that ship with the app. */
export const WORKER_FILES = {
  folder: workerFolder,
  script: path.join(workerFolder, 'aggregate_feeds.py'),
  feedList: path.join(workerFolder, 'feeds.json'),
  /** Optional; the only interpreter tried when it exists. */
  privateInterpreter: path.join(
    workerFolder,
    '.venv',
    process.platform === 'win32' ? 'Scripts/python.exe' : 'bin/python',
  ),
};

/** The worker writes `items`, `brief` and `workerStatus`; the server writes the others. */
export const NEWS_FILES = {
  items: path.join(dataFolder, 'data', 'news_feed_items.csv'),
  brief: path.join(dataFolder, 'data', 'news_feed_brief.json'),
  workerStatus: path.join(dataFolder, 'last-status.json'),
  runtimeConfig: path.join(dataFolder, 'feeds.runtime.json'),
  setupMeta: path.join(dataFolder, 'setup-status.json'),
};

export const REALTIME_NEWS_FEED_DEFAULT_LIMIT = 30;
export const REALTIME_NEWS_FEED_MAX_LIMIT = 200;

/** Covers the 10 minutes that the worker waits for a sign-in. */
export const WORKER_TIMEOUT_MS = 900_000;

/** What the worker needs beyond the server's environment. Read at each run. */
export function readWorkerVariables(manualLogin: boolean): NodeJS.ProcessEnv {
  const { handles } = parseRealtimeNewsXHandles(process.env['X_FOLLOW_USERS']);
  return {
    X_FOLLOW_USERS: (handles.length ? handles : REALTIME_NEWS_DEFAULT_X_HANDLES).join('\n'),
    X_MANUAL_LOGIN: manualLogin ? '1' : undefined,
    NIMBREL_BROWSER: findBrowser() ?? '',
    QELT_CODEX_CLI: resolveCliCommand('codex', 'QELT_CODEX_CLI'),
    QELT_CLAUDE_CLI: resolveCliCommand('claude', 'QELT_CLAUDE_CLI'),
  };
}
