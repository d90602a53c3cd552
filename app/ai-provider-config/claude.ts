import { createLogger } from '../platform/logger';
import type { AiCatalogModel, AiProviderCatalogEntry } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import { findClaudeModelsInFiles } from './claude-local-files';
import { findModelsInHelp, knownClaudeModels, sortClaudeModels } from './claude-models';
import { readCatalogLimits, readDefaultChoice } from './config';
import { readCommand } from './tool-command';

const HELP_LIMIT_MS = 7_000;

const logger = createLogger('AIProviderConfig');

const claudeLevels = ['low', 'medium', 'high', 'xhigh', 'max'].map((value) => ({
  value,
  label: value,
}));

function buildEntry(ids: Iterable<string>, source: string): AiProviderCatalogEntry {
  const { model, effort } = readDefaultChoice('claude');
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

export function guessClaude(): AiProviderCatalogEntry {
  return { ...buildEntry(knownClaudeModels, 'fallback'), refreshedAt: null };
}

/** The tool has no list of its models: its help names some, and its sessions those in use. */
export async function discoverClaude(): Promise<AiProviderCatalogEntry> {
  const used = await findClaudeModelsInFiles(readCatalogLimits().discoveryMs);
  const { model } = readDefaultChoice('claude');
  const ids = [...(model ? [model] : []), ...used, ...knownClaudeModels];
  try {
    const help = await readCommand('claude', ['--help'], HELP_LIMIT_MS);
    return buildEntry([...ids, ...findModelsInHelp(help)], 'claude --help');
  } catch (error) {
    const reason = errorMessage(error, 'unknown reason');
    logger.warn('Claude Code model discovery failed:', reason);
    return { ...buildEntry(ids, 'fallback'), error: reason };
  }
}
