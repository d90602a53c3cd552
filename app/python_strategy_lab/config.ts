import path from 'node:path';
import { isPositive, readEnvNumber, readEnvTimeoutMs } from '../platform/environment';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';

const labFolder = path.join(APP_FILES_ROOT, 'python_strategy_lab');

export const BACKTEST_SCRIPT = path.join(labFolder, 'backtest.py');
export const LIVE_EVAL_SCRIPT = path.join(labFolder, 'live_eval.py');
export const EXAMPLE_STRATEGY = path.join(labFolder, 'examples', 'vwap_reclaim.py');
export const STRATEGIES_ROOT = resolveRuntimeDataPath('data', 'python_strategies');
export const SIGNALS_FILE = resolveRuntimeDataPath('data', 'python_strategy_signals.json');

export const DEFAULT_BAR_SIZE = '1 min';
export const BACKTEST_TIMEOUT_MS = 300_000;

export function readRunnerConfig({ env } = process) {
  return {
    /** The longest pause between ticks of a runner without a bar feed. */
    tickEverySecs: readEnvNumber(env['PY_STRATEGY_RUNNER_TICK_SECS'], 5, isPositive),
    /** The pause with a bar feed, whose closed bars cause ticks of their own. */
    fallbackTickSecs: readEnvNumber(env['PY_STRATEGY_RUNNER_FALLBACK_TICK_SECS'], 30, isPositive),
    liveEvalTimeoutMs: readEnvTimeoutMs(env['PY_STRATEGY_LIVE_EVAL_TIMEOUT_MS'], 10_000),
  };
}
