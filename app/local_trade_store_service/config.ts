import path from 'node:path';
import { APP_FILES_ROOT, resolveRuntimeDataPath } from '../python-runtime';

const REPORT_NAME = 'ib_activity_report.csv';

export interface TradeStoreConfig {
  folder: string;
  /** Where an activity report of Interactive Brokers may lie, the likeliest place first. */
  reports: [string, ...string[]];
  /** For so long after an attempt to fetch new fills the next one can wait. NaN: not at all. */
  syncStaleMs: number;
}

/** Fixed when the server starts. */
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
