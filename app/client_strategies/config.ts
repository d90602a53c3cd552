import { resolveRuntimeDataPath } from '../python-runtime';
import { toFiniteNumberOrNull } from '../shared/value-readers';

export const STRATEGIES_FILE = resolveRuntimeDataPath('data', 'strategies.json');
export const EXECUTIONS_FILE = resolveRuntimeDataPath('data', 'strategy_executions.jsonl');

/** How Codex draws a strategy's picture. Empty texts leave the choice to the tool. */
export interface PictureConfig {
  timeoutMs: number;
  model: string;
  reasoningEffort: string;
}

const PICTURE_LIMIT_MS = 300_000;

export function readPictureConfig(env: NodeJS.ProcessEnv = process.env): PictureConfig {
  const timeoutMs = toFiniteNumberOrNull(env['STRATEGY_INFOGRAPHIC_TIMEOUT_MS']) ?? 0;
  return {
    timeoutMs: timeoutMs > 0 ? timeoutMs : PICTURE_LIMIT_MS,
    model: (env['STRATEGY_INFOGRAPHIC_CODEX_MODEL'] ?? '').trim(),
    reasoningEffort: (env['STRATEGY_INFOGRAPHIC_REASONING_EFFORT'] || 'medium')
      .trim()
      .toLowerCase(),
  };
}
