/** One run of `aggregate_feeds.py`, over the interpreters that may work. */
import { existsSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { extractStderrTail } from '../ai_service';
import { replaceFileSync } from '../platform/files';
import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { buildPythonEnv, getPythonCandidates } from '../python-runtime';
import { AppError, errorMessage } from '../shared/errors';
import type { RealtimeNewsWorkerRun } from '../shared/realtime-news';
import { isRecord } from '../shared/value-readers';
import { NEWS_FILES, readWorkerVariables, WORKER_FILES } from './config';
import {
  extractRealtimeNewsWorkerXStatus,
  writeRealtimeNewsSetupMeta,
  X_LOGIN_REQUIRED,
  type RealtimeNewsWorkerXStatus,
} from './setup-status';

export const REFRESH_FAILED = 'realtime_news_refresh_failed';

interface WorkerOptions {
  /** The worker first lets the user sign in to X. */
  manualLogin: boolean;
  timeoutMs: number;
}

/** Why an attempt failed. */
interface Failure {
  message: string;
  code: string;
  /** By default 500, or 409 when the code asks for a sign-in. */
  httpStatus?: number;
  details: string | null;
  /** What the setup card shows, when that isn't the message. */
  lastError?: string | null;
  mayRetry?: boolean;
}

/** Records the outcome in the setup record. Rejects with an `AppError`, or the start error. */
export async function runWorker(options: WorkerOptions): Promise<RealtimeNewsWorkerRun> {
  const { script, feedList, privateInterpreter } = WORKER_FILES;
  if (!existsSync(script)) throw new AppError(`Realtime news feed script not found: ${script}`);
  if (!existsSync(feedList)) throw new AppError(`Realtime news feed config not found: ${feedList}`);
  writeRealtimeNewsRuntimeConfig();

  const interpreters = existsSync(privateInterpreter)
    ? [privateInterpreter]
    : getPythonCandidates();
  let startError: unknown = new AppError(
    'No Python interpreter available for realtime news refresh',
  );
  let workerError: AppError | undefined;
  for await (const interpreter of interpreters) {
    let result: RunResult;
    try {
      result = await attempt(interpreter, options);
    } catch (error) {
      startError = error;
      continue;
    }
    const failure = findFailure(result, extractRealtimeNewsWorkerXStatus(), options);
    if (!failure) return recordSuccess(interpreter, result, options);
    workerError = recordFailure(failure);
    if (!failure.mayRetry) break;
  }
  // The worker's own error is more useful than a missing interpreter found later.
  throw workerError ?? startError;
}

function writeRealtimeNewsRuntimeConfig(): void {
  try {
    const config = JSON.parse(readFileSync(WORKER_FILES.feedList, 'utf8')) as {
      ai_summary?: unknown;
    };
    const runtimeConfig = {
      ...config,
      output_csv: NEWS_FILES.items,
      ...(isRecord(config.ai_summary) && {
        ai_summary: { ...config.ai_summary, output_json: NEWS_FILES.brief },
      }),
    };
    replaceFileSync(NEWS_FILES.runtimeConfig, JSON.stringify(runtimeConfig, null, 2));
  } catch (cause) {
    const reason = errorMessage(cause, 'unknown reason');
    throw new AppError(`Could not prepare realtime news runtime config: ${reason}`, { cause });
  }
}

async function attempt(interpreter: string, { manualLogin, timeoutMs }: WorkerOptions) {
  // Delete the old status, so that it isn't read as this attempt's. If that fails, it is
  // overwritten.
  await rm(NEWS_FILES.workerStatus, { force: true }).catch(() => undefined);
  const args = [
    '-u',
    WORKER_FILES.script,
    '--config',
    NEWS_FILES.runtimeConfig,
    '--output',
    NEWS_FILES.items,
    '--status-json',
    NEWS_FILES.workerStatus,
    ...(manualLogin ? ['--timeout-seconds', '45'] : []),
  ];
  const env = buildPythonEnv(interpreter, readWorkerVariables(manualLogin));
  return runToCompletion(interpreter, args, { cwd: WORKER_FILES.folder, env, timeoutMs });
}

/** Null when the attempt succeeded. */
function findFailure(
  { exitCode, endedBySignal, timedOut, stdout, stderr }: RunResult,
  x: RealtimeNewsWorkerXStatus,
  { manualLogin, timeoutMs }: WorkerOptions,
): Failure | null {
  const output = extractStderrTail(stderr) ?? (stdout.trim() || null);
  if (timedOut || endedBySignal) {
    const end = timedOut
      ? `timed out after ${timeoutMs / 1000} s`
      : `was ended by ${endedBySignal}`;
    const message = `Realtime news refresh ${end}`;
    return { message, code: REFRESH_FAILED, details: output };
  }
  if (exitCode !== 0) {
    const code = x.lastErrorCode ?? (x.loginRequired ? X_LOGIN_REQUIRED : REFRESH_FAILED);
    return {
      message: `Realtime news refresh exited with code ${exitCode}`,
      code,
      details: output,
      lastError: x.lastError ?? output,
      mayRetry: !manualLogin && code !== X_LOGIN_REQUIRED,
    };
  }
  const details = x.lastError ?? output;
  if (x.loginRequired) {
    const message =
      x.lastError ?? 'X sign-in is required. Connect X before refreshing the live news feed.';
    return { message, code: X_LOGIN_REQUIRED, details };
  }
  if (manualLogin && x.sourceCount > 0 && x.usableSourceCount === 0) {
    const message = x.lastError ?? 'X login did not produce any usable configured X source.';
    return { message, code: x.lastErrorCode ?? 'x_feed_unavailable', httpStatus: 502, details };
  }
  return null;
}

function recordFailure({ message, code, httpStatus, details, lastError }: Failure): AppError {
  writeRealtimeNewsSetupMeta({ lastError: lastError ?? message, lastErrorCode: code });
  return new AppError(message, {
    code,
    httpStatus: code === X_LOGIN_REQUIRED ? 409 : httpStatus,
    ...(details && { details }),
  });
}

function recordSuccess(
  interpreter: string,
  { stdout, stderr }: RunResult,
  { manualLogin }: WorkerOptions,
): RealtimeNewsWorkerRun {
  const refreshedAt = new Date().toISOString();
  writeRealtimeNewsSetupMeta({
    ...(manualLogin && { lastLoginAt: refreshedAt }),
    lastError: null,
    lastErrorCode: null,
  });
  return {
    refreshOutput: stdout.trim() || null,
    refreshStderrTail: extractStderrTail(stderr),
    refreshInterpreter: interpreter,
    refreshedAt,
  };
}
