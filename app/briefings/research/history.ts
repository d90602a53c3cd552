/** Stored briefings. Their folder is shared with other caches, so only `<id>.json` files count. */
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { readJsonFile, writeJsonFile } from '../../platform/files';
import type {
  ResearchBriefingRecord,
  ResearchBriefingSummary,
} from '../../shared/research-briefings';
import { isRecord } from '../../shared/value-readers';
import { readResearchBriefingConfig } from '../config';
import { RESEARCH_CACHE_DIR } from '../research-cache';

/** The ids of one symbol sort by time. */
export function buildResearchBriefingId(symbol: string, generatedAt: string): string {
  return `${symbol}_${generatedAt.replace(/[:.]/g, '-')}`;
}

export function isSafeBriefingId(id: string): boolean {
  return /^[A-Z.-]{1,15}_[\dTZ-]{1,32}$/.test(id);
}

const fileOf = (symbol: string, id: string) => path.join(RESEARCH_CACHE_DIR, symbol, `${id}.json`);

async function listIds(symbol: string): Promise<string[]> {
  try {
    const names = await readdir(path.join(RESEARCH_CACHE_DIR, symbol));
    return names
      .filter((name) => name.endsWith('.json'))
      .map((name) => path.basename(name, '.json'))
      .filter(isSafeBriefingId);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

export async function persistResearchBriefing(record: ResearchBriefingRecord): Promise<void> {
  await writeJsonFile(fileOf(record.symbol, record.id), record);
  // Files that can't be deleted now are retried after the next briefing.
  await trimHistory(record.symbol).catch(() => undefined);
}

async function trimHistory(symbol: string): Promise<void> {
  const files = (await listIds(symbol)).map((id) => fileOf(symbol, id));
  const dated = await Promise.all(
    files.map(async (file) => ({ file, modifiedAt: (await stat(file)).mtimeMs })),
  );
  const surplus = dated
    .sort((first, second) => second.modifiedAt - first.modifiedAt)
    .slice(readResearchBriefingConfig().maxHistory);
  await Promise.allSettled(surplus.map(({ file }) => rm(file)));
}

/** Null when there is no such briefing. Throws for a damaged one. */
export async function loadResearchBriefingById(
  symbol: string,
  id: string,
): Promise<Partial<ResearchBriefingRecord> | null> {
  const record = await readJsonFile(fileOf(symbol, id));
  if (record === undefined) return null;
  if (isRecord(record)) return record;
  throw new Error(`${id}.json holds no briefing.`);
}

/** Newest first, without the files that can't be read. */
export async function listResearchBriefings(symbol: string): Promise<ResearchBriefingSummary[]> {
  const summaries: ResearchBriefingSummary[] = [];
  for (const id of (await listIds(symbol)).sort().reverse()) {
    const record = await loadResearchBriefingById(symbol, id).catch(() => null);
    if (!record) continue;
    summaries.push({
      id: record.id || id,
      symbol: record.symbol || symbol,
      generatedAt: record.generatedAt ?? null,
      provider: record.provider ?? null,
      model: record.model ?? null,
      language: record.language ?? null,
      customText: record.customText ?? '',
      wordCount: typeof record.wordCount === 'number' ? record.wordCount : null,
    });
  }
  return summaries;
}
