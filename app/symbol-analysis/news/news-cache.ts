/** File cache for news, with one file per request. A new result overwrites the old one. */
import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { readJsonFile, writeJsonFile } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import { resolveRuntimeDataPath } from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import type { NewsCatalystReply } from '../../shared/news-catalysts';
import { isRecord } from '../../shared/value-readers';
import type { NewsRequest } from './request';

const logger = createLogger('AINews');

export type NewsBundle = Omit<NewsCatalystReply, 'cache'>;

export interface CachedNews {
  bundle: NewsBundle;
  /** Unix time in ms. */
  fetchedAt: number;
}

/** Increment this to invalidate existing files. */
const CACHE_VERSION = 1;

function fileOf({ symbol, provider, companyName, maxItems }: NewsRequest): string {
  const question = JSON.stringify({
    symbol,
    provider,
    companyName,
    maxItems,
    version: CACHE_VERSION,
  });
  const key = createHash('sha1').update(question).digest('hex').slice(0, 16);
  return resolveRuntimeDataPath('research_cache', symbol, `ai_news_${provider}_${key}.json`);
}

/** Returns null if there is no file, or none that can be read. */
export async function readCachedNews(request: NewsRequest): Promise<CachedNews | null> {
  const file = fileOf(request);
  try {
    const bundle = await readJsonFile(file);
    if (bundle === undefined) return null;
    if (!isRecord(bundle)) throw new Error(`${path.basename(file)} holds no news.`);
    return { bundle: bundle as unknown as NewsBundle, fetchedAt: (await stat(file)).mtimeMs };
  } catch (error) {
    logger.warn('Failed to read cache:', errorMessage(error, file));
    return null;
  }
}

/** Only logs a failed write, since the news can still be shown. */
export async function cacheNews(request: NewsRequest, bundle: NewsBundle): Promise<void> {
  const file = fileOf(request);
  await writeJsonFile(file, bundle).catch((error: unknown) =>
    logger.warn('Failed to write cache:', errorMessage(error, file)),
  );
}
