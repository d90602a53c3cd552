/** News that were found before, a file for each question. A newer answer replaces the older one. */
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

export interface KeptNews {
  bundle: NewsBundle;
  /** Milliseconds since 1970. */
  foundAt: number;
}

/** Counted up when older files no longer answer the same question. */
const FORM = 1;

function fileOf({ symbol, provider, companyName, maxItems }: NewsRequest): string {
  const question = JSON.stringify({ symbol, provider, companyName, maxItems, version: FORM });
  const key = createHash('sha1').update(question).digest('hex').slice(0, 16);
  return resolveRuntimeDataPath('research_cache', symbol, `ai_news_${provider}_${key}.json`);
}

/** Null when there are none, or none that can be read. */
export async function readKeptNews(request: NewsRequest): Promise<KeptNews | null> {
  const file = fileOf(request);
  try {
    const bundle = await readJsonFile(file);
    if (bundle === undefined) return null;
    if (!isRecord(bundle)) throw new Error(`${path.basename(file)} holds no news.`);
    return { bundle: bundle as unknown as NewsBundle, foundAt: (await stat(file)).mtimeMs };
  } catch (error) {
    logger.warn('Failed to read cache:', errorMessage(error, file));
    return null;
  }
}

/** News that can't be kept are still news. */
export async function keepNews(request: NewsRequest, bundle: NewsBundle): Promise<void> {
  const file = fileOf(request);
  await writeJsonFile(file, bundle).catch((error: unknown) =>
    logger.warn('Failed to write cache:', errorMessage(error, file)),
  );
}
