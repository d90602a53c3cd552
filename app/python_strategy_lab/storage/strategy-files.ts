/** One folder for each strategy. Nothing is cached: agents edit these files in place. */
import path from 'node:path';
import { DamagedFileError } from '../../platform/files';
import { parseJsonRecord } from '../../shared/json';
import { STRATEGIES_ROOT } from '../config';
import { toStrategySlug } from '../../shared/strategy-slug';
import { readLatestText, saveText } from '../../platform/unsaved-files';

type StrategyFile =
  'strategy.py' | 'meta.json' | 'runtime.json' | 'performance.json' | 'activity.log';

/** What the user has saved or decided must be on disk before it counts. */
const REQUIRED_FILES: readonly StrategyFile[] = ['strategy.py', 'meta.json'];

/** No dots or separators, so that no id leads out of the root. */
const ID_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/;
/** The routes of these names would hide such a strategy. */
const RESERVED_IDS = ['signals', 'deployments'];

export function isValidId(id: unknown): id is string {
  return typeof id === 'string' && ID_PATTERN.test(id) && !RESERVED_IDS.includes(id);
}

/** The id that a strategy of this name gets. Different names can share one. */
export function slugifyName(name: string): string {
  const slug = toStrategySlug(name);
  if (RESERVED_IDS.includes(slug)) return `${slug}-strategy`;
  return slug || `strategy-${Date.now().toString(36)}`;
}

export function strategyCodePath(id: string): string {
  return path.join(STRATEGIES_ROOT, id, 'strategy.py');
}

/** Returns null for an invalid id and for a missing file. Throws for one that can't be read now. */
export function readStrategyFile(id: string, name: StrategyFile): string | null {
  if (!isValidId(id)) return null;
  return readLatestText(path.join(STRATEGIES_ROOT, id, name));
}

/** Throws for a damaged file, too: a position, for example, must not be forgotten for it. */
export function readStrategyRecord<Fields>(id: string, name: StrategyFile): Fields | null {
  const text = readStrategyFile(id, name);
  if (text === null) return null;
  const record = parseJsonRecord(text);
  if (!record) throw new DamagedFileError(path.join(STRATEGIES_ROOT, id, name), 'no JSON object');
  return record as Fields;
}

/** Replaces the file atomically, a record as JSON. Does nothing for an invalid id. */
export function writeStrategyFile(id: string, name: StrategyFile, content: string | object): void {
  if (!isValidId(id)) return;
  const text = typeof content === 'string' ? content : JSON.stringify(content, null, 2);
  const isRequired = REQUIRED_FILES.includes(name);
  saveText(path.join(STRATEGIES_ROOT, id, name), text, { isRequired });
}
