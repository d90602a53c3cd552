import { isPositive, readEnvNumber, readEnvTimeoutMs } from '../platform/environment';

/** All limits are in ms. */
export function readCatalogLimits(env: NodeJS.ProcessEnv = process.env) {
  return {
    /** How long discovered models are cached. */
    lifetimeMs: readEnvNumber(env['AI_PROVIDER_CATALOG_TTL_MS'], 12 * 60 * 60_000, isPositive),
    discoveryMs: readEnvTimeoutMs(env['AI_PROVIDER_DISCOVERY_TIMEOUT_MS'], 15_000),
    updateMs: readEnvTimeoutMs(env['AI_PROVIDER_CLI_UPDATE_TIMEOUT_MS'], 4 * 60_000),
  };
}

export interface DefaultSelection {
  /** Empty if no environment variable sets one. */
  model: string;
  effort: string;
}

/** The model and effort of a tool until the user selects others. */
export function readDefaultSelection(tool: 'codex' | 'claude'): DefaultSelection {
  const { env } = process;
  return tool === 'codex'
    ? {
        model: env['AI_STRATEGY_AUTHOR_MODEL'] || env['AI_OVERVIEW_CODEX_MODEL'] || '',
        effort:
          env['AI_STRATEGY_AUTHOR_REASONING'] || env['AI_OVERVIEW_REASONING_EFFORT'] || 'medium',
      }
    : {
        model: env['AI_STRATEGY_AUTHOR_CLAUDE_MODEL'] || env['AI_DIRECTION_CLAUDE_MODEL'] || '',
        effort:
          env['AI_STRATEGY_AUTHOR_CLAUDE_EFFORT'] || env['AI_DIRECTION_CLAUDE_EFFORT'] || 'medium',
      };
}
