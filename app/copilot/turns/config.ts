import { readEnvTimeoutMs } from '../../platform/environment';
import { APP_DATA_ROOT, buildChildProcessEnv } from '../../python-runtime';

const DEFAULT_TIMEOUT_MS = 600_000;

/** How the agents work for the copilot. Read at each turn. */
export function readCopilotSettings(env: NodeJS.ProcessEnv = process.env) {
  const claudeTools =
    env['WATCHLIST_COPILOT_CLAUDE_TOOLS'] ||
    env['WATCHLIST_COPILOT_CLAUDE_WEB_TOOLS'] ||
    'Read,Bash,RunCommand,WebSearch,WebFetch';
  return {
    timeoutMs: readEnvTimeoutMs(env['WATCHLIST_COPILOT_TIMEOUT_MS'], DEFAULT_TIMEOUT_MS),
    /** What Codex may touch: `danger-full-access`, `workspace-write`, or anything else for nothing. */
    codexSandbox: env['WATCHLIST_COPILOT_CODEX_SANDBOX'] || 'danger-full-access',
    /** Empty leaves the tools to Claude Code. */
    claudeTools: claudeTools.trim(),
    /** Whether Codex tells of its work also when its answer has a schema. */
    streamsStructured: env['WATCHLIST_COPILOT_CODEX_STRUCTURED_STREAM'] !== '0',
  };
}

/** An agent may run our Python helpers. Without the data root they'd write among the app's files. */
export function buildTurnEnv(): NodeJS.ProcessEnv {
  return buildChildProcessEnv({ QELT_DATA_ROOT: APP_DATA_ROOT });
}
