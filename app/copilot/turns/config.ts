import { readEnvTimeoutMs } from '../../platform/environment';
import { APP_DATA_ROOT, buildChildProcessEnv } from '../../python-runtime';

const DEFAULT_TIMEOUT_MS = 600_000;

/** Settings of the copilot's agent runs, read at each turn. */
export function readCopilotSettings(env: NodeJS.ProcessEnv = process.env) {
  const claudeTools =
    env['WATCHLIST_COPILOT_CLAUDE_TOOLS'] ||
    env['WATCHLIST_COPILOT_CLAUDE_WEB_TOOLS'] ||
    'Read,Bash,RunCommand,WebSearch,WebFetch';
  return {
    timeoutMs: readEnvTimeoutMs(env['WATCHLIST_COPILOT_TIMEOUT_MS'], DEFAULT_TIMEOUT_MS),
    /** Codex sandbox: `danger-full-access`, `workspace-write`, or anything else for read-only. */
    codexSandbox: env['WATCHLIST_COPILOT_CODEX_SANDBOX'] || 'danger-full-access',
    /** The tools that Claude Code may use. Empty for its default. */
    claudeTools: claudeTools.trim(),
    /** Whether Codex also reports progress for structured answers. */
    streamsStructuredAnswers: env['WATCHLIST_COPILOT_CODEX_STRUCTURED_STREAM'] !== '0',
  };
}

/**
 * Agents may run our Python helpers, which need the data root to avoid writing to the app folder.
 */
export function buildTurnEnv(): NodeJS.ProcessEnv {
  return buildChildProcessEnv({ QELT_DATA_ROOT: APP_DATA_ROOT });
}
