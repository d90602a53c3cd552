/** Cache files that are judged by their modification time. */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { readJsonFile, writeJsonFile } from '../platform/files';
import type { ResearchCacheInfo } from '../shared/research-snapshots';
import { isRecord } from '../shared/value-readers';
import type { ResearchConfig } from './config';
import { isRecent } from '../shared/recency';

export type Cached<Value> = Value & { cache: ResearchCacheInfo };

export function researchCachePath({ cacheDir }: ResearchConfig, name: string): string {
  return path.join(cacheDir, `${name}.json`);
}

/** The file's object; null when it is missing, damaged or something else. */
export async function readStoredRecord<Value>(file: string): Promise<Value | null> {
  const value = await readJsonFile(file).catch(() => null);
  return isRecord(value) ? (value as Value) : null;
}

/** Like `readStoredRecord`, but also null when the file is older than `ttlMs`. */
export async function readJsonCache<Value>(file: string, ttlMs: number) {
  const modifiedAt = Math.floor((await stat(file).catch(() => null))?.mtimeMs ?? 0);
  if (!isRecent(modifiedAt, ttlMs, Date.now())) return null;
  const value = await readStoredRecord<Value>(file);
  return (
    value && {
      value,
      cache: { fromCache: true, isStale: false, updatedAt: new Date(modifiedAt).toISOString() },
    }
  );
}

export async function writeJsonCache<Value>(file: string, value: Value): Promise<Cached<Value>> {
  await writeJsonFile(file, value);
  return {
    ...value,
    cache: { fromCache: false, isStale: false, updatedAt: new Date().toISOString() },
  };
}
