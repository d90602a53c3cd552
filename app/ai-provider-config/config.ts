import { toFiniteNumberOrNull } from '../shared/value-readers';

function readPositiveNumber(name: string, fallback: number): number {
  const number = toFiniteNumberOrNull(process.env[name]) ?? 0;
  return number > 0 ? number : fallback;
}

/** In ms. */
export function readCatalogLimits() {
  return {
    /** For so long the models that a tool has named are taken as they are. */
    lifetimeMs: readPositiveNumber('AI_PROVIDER_CATALOG_TTL_MS', 12 * 60 * 60_000),
    discoveryMs: readPositiveNumber('AI_PROVIDER_DISCOVERY_TIMEOUT_MS', 15_000),
    updateMs: readPositiveNumber('AI_PROVIDER_CLI_UPDATE_TIMEOUT_MS', 4 * 60_000),
  };
}

export interface DefaultChoice {
  /** Empty when no setting names one. */
  model: string;
  effort: string;
}

/** What a tool runs with as long as the user has chosen nothing. */
export function readDefaultChoice(tool: 'codex' | 'claude'): DefaultChoice {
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
