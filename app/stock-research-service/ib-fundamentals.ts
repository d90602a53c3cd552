/** Valuation ratios and analyst opinions from `ib_fundamentals.py`, with a stored copy to fall back on. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { RequestHandler } from 'express';
import { RESEARCH_CACHE_DIR, sanitizeResearchSymbol } from '../briefings';
import { replaceFile } from '../platform/files';
import { createLogger } from '../platform/logger';
import { runWithEachInterpreter } from '../python-runtime';
import { AppError, errorMessage, InvalidInputError } from '../shared/errors';
import {
  hasSupplementalFundamentalValues,
  type IbFundamentalsRecord,
  type IbFundamentalsReply,
} from '../shared/ib-fundamentals';
import { parseJsonRecord } from '../shared/json';
import { isRecent } from '../shared/recency';
import { readText, toMilliseconds } from '../shared/value-readers';
import type { ResearchConfig } from './config';
import { readStoredRecord } from './json-cache';
import type { ResearchServices } from './types';

const logger = createLogger('IBFundamentals');

/**
 * The app version is stored beside the script's record, so that a later read can tell a copy
 * written by another version.
 */
type StoredRecord = IbFundamentalsRecord & Pick<ResearchConfig, 'appVersion'>;

const ibFundamentalsCachePath = (symbol: string) =>
  path.join(RESEARCH_CACHE_DIR, symbol, 'ib_fundamentals.json');

async function readIbFundamentalsCache(
  symbol: string,
  { appVersion, fundamentals }: ResearchConfig,
): Promise<IbFundamentalsReply | null> {
  const stored = await readStoredRecord<StoredRecord>(ibFundamentalsCachePath(symbol));
  // A missing or damaged file and a record without supplemental values all count as no copy, so
  // callers never have to check the content again.
  if (!stored || !hasSupplementalFundamentalValues(stored)) return null;
  const { appVersion: writtenBy, ...record } = stored;
  // A record without a usable time counts as fetched in 1970, so its age is measured from there.
  const fetchedAt = toMilliseconds(record.fetchedAt) ?? 0;
  const isFresh = isRecent(fetchedAt, fundamentals.cacheTtlMs, Date.now());
  // Another app version makes a copy stale however young it is. A stale copy is still returned,
  // flagged, because the request handler can use it when the script fails.
  const isStale = !isFresh || writtenBy !== appVersion;
  return { ...record, cache: { fromCache: true, isStale } };
}

/**
 * A failed write is only logged: the record is already fetched, and the client should get it even
 * if it can't be stored.
 */
async function writeIbFundamentalsCache(symbol: string, record: StoredRecord): Promise<void> {
  try {
    await replaceFile(ibFundamentalsCachePath(symbol), JSON.stringify(record, null, 2));
  } catch (error) {
    logger.warn('Failed to write cache:', errorMessage(error, 'unknown'));
  }
}

async function invokeIbFundamentalsScript(
  { config, getIbAddress, getInterpreters }: ResearchServices,
  symbol: string,
): Promise<IbFundamentalsRecord> {
  const { script, clientId, timeoutMs } = config.fundamentals;
  if (!existsSync(script)) throw new AppError('ib_fundamentals.py script not found');
  const { host, port } = getIbAddress();
  const args = [
    '--symbol',
    symbol,
    '--host',
    host,
    '--port',
    `${port}`,
    '--client-id',
    `${clientId}`,
  ];
  let failure = 'No working Python interpreter for ib_fundamentals.py';
  // Interpreters are tried in turn until one exits with code 0 in time. Each failed run replaces
  // `failure`, so the error thrown at the end tells of the last attempt, or that there was none.
  for await (const run of runWithEachInterpreter(script, args, { timeoutMs, getInterpreters })) {
    const record = parseJsonRecord(run.stdout) as IbFundamentalsRecord | null;
    if (run.exitCode === 0 && !run.timedOut) {
      // A successful exit with unreadable output ends the search here, without trying the next
      // interpreter.
      if (!record) throw new AppError('ib_fundamentals.py returned invalid JSON');
      return record;
    }
    const exit = `ib_fundamentals.py exited code=${run.exitCode}${run.timedOut ? ' (timed out)' : ''}`;
    logger.warn(`${exit}:`, record?.error ?? run.stderr.trim());
    // The script's own error comes first. Without one, exit code 1 after a timeout gives
    // "ib_fundamentals.py exited code=1 (timed out)".
    failure = record?.error || exit;
    // If the source rejected the request, another interpreter won't help.
    if (record?.success === false) break;
  }
  throw new AppError(failure);
}

export function handleIbFundamentalsRequest(services: ResearchServices): RequestHandler {
  const { config } = services;
  return async ({ params, query }, response) => {
    const symbol = sanitizeResearchSymbol(params['symbol']);
    if (!symbol) throw new InvalidInputError('symbol must be a valid ticker-like string');
    // Forcing skips only this first read. If the script then fails, the stored copy is still used
    // below.
    const isForced = readText(query['forceRefresh']).toLowerCase() === 'true';
    const cached = !isForced && (await readIbFundamentalsCache(symbol, config));
    if (cached && !cached.cache.isStale) {
      response.json(cached);
      return;
    }
    try {
      const record = await invokeIbFundamentalsScript(services, symbol);
      // A reply that reports no success or lacks supplemental values is sent but not stored, so it
      // can't replace a usable copy.
      if (record.success && hasSupplementalFundamentalValues(record)) {
        await writeIbFundamentalsCache(symbol, { ...record, appVersion: config.appVersion });
      }
      response.json({ ...record, cache: { fromCache: false, isStale: false } });
    } catch (error) {
      const details = errorMessage(error, 'unknown');
      // Read again, since a forced request has not looked at the file yet. Even a stale copy is
      // better than an error here, and the warning carries the reason.
      const copy = await readIbFundamentalsCache(symbol, config);
      if (copy) {
        response.json({ ...copy, warning: details });
        return;
      }
      logger.error('failed:', details);
      response
        .status(500)
        .json({ success: false, error: 'Failed to fetch IB fundamentals', details });
    }
  };
}
