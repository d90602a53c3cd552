import path from 'node:path';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';

const labFolder = path.join(APP_FILES_ROOT, 'python_strategy_lab');

export const BACKTEST_SCRIPT = path.join(labFolder, 'backtest.py');
export const EXAMPLE_STRATEGY = path.join(labFolder, 'examples', 'vwap_reclaim.py');
export const STRATEGIES_ROOT = resolveRuntimeDataPath('data', 'python_strategies');
export const SIGNALS_FILE = resolveRuntimeDataPath('data', 'python_strategy_signals.json');

export const DEFAULT_BAR_SIZE = '1 min';
export const DEFAULT_LOOKBACK_DAYS = 3;
export const BACKTEST_TIMEOUT_MS = 300_000;
