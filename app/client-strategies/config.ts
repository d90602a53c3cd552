import { readEnvTimeoutMs } from '../platform/environment';
import { resolveRuntimeDataPath } from '../python-runtime';

export const STRATEGIES_FILE = resolveRuntimeDataPath('data', 'strategies.json');
export const EXECUTIONS_FILE = resolveRuntimeDataPath('data', 'strategy_executions.jsonl');

/** The Codex options for drawing an infographic. Empty strings use Codex's own defaults. */
export interface InfographicConfig {
  timeoutMs: number;
  model: string;
  reasoningEffort: string;
}

export function readInfographicConfig(env: NodeJS.ProcessEnv = process.env): InfographicConfig {
  return {
    timeoutMs: readEnvTimeoutMs(env['STRATEGY_INFOGRAPHIC_TIMEOUT_MS'], 300_000),
    model: (env['STRATEGY_INFOGRAPHIC_CODEX_MODEL'] ?? '').trim(),
    reasoningEffort: (env['STRATEGY_INFOGRAPHIC_REASONING_EFFORT'] || 'medium')
      .trim()
      .toLowerCase(),
  };
}
