import path from 'node:path';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';

const REPORT_NAME = 'ib_activity_report.csv';

export interface TradeStoreConfig {
  folder: string;
  /** The paths to try for an activity report of Interactive Brokers, in order. */
  reports: [string, ...string[]];
  /** The minimum time between two syncs that aren't forced. NaN disables the limit. */
  syncStaleMs: number;
}

/** Read once, when the server starts. */
export function readTradeStoreConfig(env: NodeJS.ProcessEnv = process.env): TradeStoreConfig {
  return {
    folder: path.resolve(env['TRADE_STORE_ROOT'] || resolveRuntimeDataPath('data', 'trades')),
    reports: [
      path.join(APP_FILES_ROOT, REPORT_NAME),
      path.join(APP_FILES_ROOT, '..', 'realtime', 'monitor', REPORT_NAME),
    ],
    syncStaleMs: Number(env['PERFORMANCE_SYNC_STALE_MS'] || 60_000),
  };
}
