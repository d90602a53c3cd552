/** Reads the available models from Codex. */
import { homedir } from 'node:os';
import path from 'node:path';
import { readJsonFile } from '../platform/files';
import { createLogger } from '../platform/logger';
import type {
  AiCatalogModel,
  AiProviderCatalogEntry,
  AiReasoningLevel,
} from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import { firstPresent, isRecord, readText } from '../shared/value-readers';
import { readCatalogLimits, readDefaultSelection } from './config';
import { readCommand } from './tool-command';

const logger = createLogger('AIProviderConfig');

/**
 * Offered for a model that names no levels of its own, and as the levels of the whole entry.
 */
const codexLevels: AiReasoningLevel[] = [
  ['low', 'Fast responses with lighter reasoning'],
  ['medium', 'Balanced speed and reasoning depth'],
  ['high', 'Greater reasoning depth'],
  ['xhigh', 'Extra reasoning depth'],
].map(([value = '', description]) => ({ value, label: value, description }));

/**
 * Availability depends on the models alone: an empty list makes the entry unavailable, whatever
 * its source.
 */
function buildEntry(models: AiCatalogModel[], source: string): AiProviderCatalogEntry {
  const { model, effort } = readDefaultSelection('codex');
  return {
    id: 'codex',
    label: 'Codex',
    available: models.length > 0,
    source,
    refreshedAt: new Date().toISOString(),
    defaultModel: model,
    defaultReasoningEffort: effort,
    reasoningLevels: codexLevels,
    models,
  };
}

/**
 * No built-in models, since they are retired within months. Without one, Codex uses its default.
 */
export function getFallbackCodex(): AiProviderCatalogEntry {
  return buildEntry([], 'fallback');
}

/** Reads the models from the tool, else from the cache that the tool keeps on disk. */
export async function discoverCodex(): Promise<AiProviderCatalogEntry> {
  // Parsing belongs inside the `try`, so that output that isn't JSON leads to the cache file just
  // like a tool that fails.
  try {
    const list = await readCommand('codex', ['debug', 'models'], readCatalogLimits().discoveryMs);
    return buildEntry(readModels(JSON.parse(list)), 'codex debug models');
  } catch (error) {
    // Kept for both outcomes below: it's added to the source if the cache file helps, and becomes
    // the entry's `error` if not.
    const reason = errorMessage(error, 'unknown reason');
    const file = path.join(homedir(), '.codex', 'models_cache.json');
    try {
      const list = await readJsonFile(file);
      if (list !== undefined) return buildEntry(readModels(list), `${file} (${reason})`);
    } catch (fileError) {
      logger.warn('Could not read Codex model cache:', errorMessage(fileError, file));
    }
    logger.warn('Codex model discovery failed:', reason);
    return { ...getFallbackCodex(), error: reason };
  }
}

/**
 * Accepts a bare array or a record with `models`; anything else gives an empty list. Hidden models
 * are dropped. Sorting is stable, so the tool's order is kept within both groups: an upgradable A
 * before B and C gives B, C, A.
 */
function readModels(list: unknown): AiCatalogModel[] {
  const entries = isRecord(list) ? list['models'] : list;
  const models = (Array.isArray(entries) ? entries : [])
    .filter(isRecord)
    .filter(({ visibility }) => !visibility || visibility === 'list')
    // The first one is the default, and models with a successor may already be retired.
    .sort((a, b) => Number(isRecord(a['upgrade'])) - Number(isRecord(b['upgrade'])))
    .map(readModel)
    .filter(({ id }) => id);
  return uniqueBy(models, ({ id }) => id);
}

/**
 * Reads the field names of the tool as well as camelCase ones. An entry without an id gets an
 * empty one here, and `readModels` then removes it.
 */
function readModel(entry: Record<string, unknown>): AiCatalogModel {
  const read = (...names: string[]) => readText(firstPresent(entry, names)).trim();
  const id = read('slug', 'id', 'name');
  return {
    id,
    label: read('display_name', 'label') || makeLabel(id),
    description: read('description'),
    defaultReasoningEffort: read('default_reasoning_level', 'defaultReasoningEffort'),
    reasoningLevels: readLevels(
      firstPresent(entry, ['supported_reasoning_levels', 'reasoningLevels']),
    ),
  };
}

/**
 * Entries without a value are dropped and the first of equal values is kept, so `["low", "low"]`
 * gives one level. If nothing is left, the standard levels apply.
 */
function readLevels(list: unknown): AiReasoningLevel[] {
  const levels = (Array.isArray(list) ? list : []).map(readLevel).filter(({ value }) => value);
  return levels.length ? uniqueBy(levels, ({ value }) => value) : codexLevels;
}

/** Accepts a plain string or a record. */
function readLevel(entry: unknown): AiReasoningLevel {
  // The string `low` becomes `{ value: 'low' }`, so both forms take the same path and the label
  // falls back to the value.
  const level: Record<string, unknown> = isRecord(entry) ? entry : { value: entry };
  const value = readText(firstPresent(level, ['effort', 'value'])).trim();
  const description = readText(level['description']);
  return { value, label: readText(level['label']) || value, description };
}

/** Formats `gpt-6-mini` as "GPT 6 Mini". */
function makeLabel(id: string): string {
  // `gpt-6-mini` first becomes `GPT-6-mini`, then the words `GPT`, `6` and `mini`. Without the
  // replacement, the first word would end up as `Gpt`.
  const words = id.replace(/^gpt-/, 'GPT-').split('-');
  return words.map((word) => word.slice(0, 1).toUpperCase() + word.slice(1)).join(' ');
}

/**
 * Keeps the first item for each key, in the given order. For the keys a, b, a, `indexOf` gives 0,
 * 1, 0, so the third item is dropped.
 */
function uniqueBy<Item>(items: readonly Item[], getKey: (item: Item) => string): Item[] {
  const keys = items.map(getKey);
  return items.filter((_item, index) => keys.indexOf(keys[index]!) === index);
}
