/*
 * Builds the catalog entry for Claude Code. Discovery merges the configured default, the names
 * found in session files, the built-in names and those in the tool's help, then sorts them into
 * one list. If the help can't be read, the other names are still offered, but the entry is marked
 * as unavailable.
 */
import { createLogger } from '../platform/logger';
import type { AiCatalogModel, AiProviderCatalogEntry } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import { findClaudeModelsInFiles } from './claude-local-files';
import { findModelsInHelp, knownClaudeModels, sortClaudeModels } from './claude-models';
import { readCatalogLimits, readDefaultSelection } from './config';
import { readCommand } from './tool-command';

const HELP_TIMEOUT_MS = 7_000;

const logger = createLogger('AIProviderConfig');

const claudeLevels = ['low', 'medium', 'high', 'xhigh', 'max'].map((value) => ({
  value,
  label: value,
}));

/**
 * Accepts ids in any order and with duplicates, since sorting removes both. The source `fallback`
 * is what makes an entry unavailable.
 */
function buildEntry(ids: Iterable<string>, source: string): AiProviderCatalogEntry {
  const { model, effort } = readDefaultSelection('claude');
  const models = sortClaudeModels(ids).map((id): AiCatalogModel => ({
    id,
    label: id,
    defaultReasoningEffort: '',
    reasoningLevels: claudeLevels,
  }));
  return {
    id: 'claude',
    label: 'Claude Code',
    available: source !== 'fallback',
    source,
    refreshedAt: new Date().toISOString(),
    defaultModel: model || 'sonnet',
    defaultReasoningEffort: effort,
    reasoningLevels: claudeLevels,
    models,
  };
}

/**
 * The null date tells that no discovery has taken place.
 */
export function getFallbackClaude(): AiProviderCatalogEntry {
  return { ...buildEntry(knownClaudeModels, 'fallback'), refreshedAt: null };
}

/** The tool can't list its models, so they are collected from its help and its session files. */
export async function discoverClaude(): Promise<AiProviderCatalogEntry> {
  const used = await findClaudeModelsInFiles(readCatalogLimits().discoveryMs);
  const { model } = readDefaultSelection('claude');
  // The configured model is included so that it can be selected even if no other source mentions
  // it.
  const ids = [...(model ? [model] : []), ...used, ...knownClaudeModels];
  try {
    const help = await readCommand('claude', ['--help'], HELP_TIMEOUT_MS);
    return buildEntry([...ids, ...findModelsInHelp(help)], 'claude --help');
  } catch (error) {
    const reason = errorMessage(error, 'unknown reason');
    logger.warn('Claude Code model discovery failed:', reason);
    return { ...buildEntry(ids, 'fallback'), error: reason };
  }
}
