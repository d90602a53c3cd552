/** Copilot settings, read at each use. Settings of the agent runs are in `turns/config.ts`. */
import { tmpdir } from 'node:os';
import path from 'node:path';
import { resolvePromptFile } from '../ai_service';
import { readEnvTimeoutMs } from '../platform/environment';
import { APP_FILES_ROOT } from '../python-runtime';

/**
 * The paths here are fixed when the module loads, unlike the settings in `readCopilotConfig`.
 */
const labFolder = path.join(APP_FILES_ROOT, 'python_strategy_lab');

export const HISTORICAL_DATA_FETCHER = path.join(APP_FILES_ROOT, 'historical_data_fetcher.py');
export const STRATEGY_LAB_BACKTEST_SCRIPT = path.join(labFolder, 'backtest.py');
export const STRATEGY_LAB_CONTRACT_FILE = path.join(labFolder, 'contract.md');
export const CLIENT_STRATEGY_CONTRACT_FILE = path.join(
  APP_FILES_ROOT,
  'knowledge',
  'client-strategies.md',
);
/**
 * Lies in the system's temporary folder, outside the app's own files.
 */
export const WATCHLIST_COPILOT_IMPORT_IMAGE_DIR = path.join(
  tmpdir(),
  'nimbrel-portfolio-import-images',
);

/**
 * The default is evaluated at each call, so a changed environment variable takes effect without a
 * restart. Another object with an `env` can be passed instead.
 */
export function readCopilotConfig({ env } = process) {
  // An empty variable counts as unset because of `||`, and the next source is tried. With neither
  // URL set and PORT at 8080, the result is the local API on port 8080.
  const apiBaseUrl =
    env['WATCHLIST_COPILOT_API_BASE_URL'] ||
    env['API_BASE_URL'] ||
    `http://127.0.0.1:${env['PORT'] || 5020}/api`;
  // Trailing slashes are cut so that paths can be appended with their own slash: a base ending in
  // `/api//` becomes `/api`.
  return {
    /** This server's API, as called by the agents and the stock analysis. */
    apiBaseUrl: apiBaseUrl.replace(/\/+$/, ''),
    chatPromptFile: resolvePromptFile(
      env['WATCHLIST_COPILOT_PROMPT_FILE'],
      'ai_watchlist_copilot.md',
    ),
    analysisPromptFile: resolvePromptFile(env['STOCK_ANALYZE_PROMPT_FILE'], 'ai_stock_analyze.md'),
    analysisReasoningEffort:
      env['STOCK_ANALYZE_REASONING'] || env['STOCK_ANALYZE_CODEX_REASONING'] || 'low',
    anchorFetchTimeoutMs: readEnvTimeoutMs(env['STOCK_ANALYZE_ANCHOR_FETCH_TIMEOUT_MS'], 12_000),
    statusIntervalMs: readEnvTimeoutMs(env['WATCHLIST_COPILOT_STATUS_INTERVAL_MS'], 6000),
    imageTtlMs: readEnvTimeoutMs(env['WATCHLIST_COPILOT_IMPORT_IMAGE_TTL_MS'], 30 * 60_000),
  };
}
