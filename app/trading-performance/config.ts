import path from 'node:path';
import { APP_FILES_ROOT } from '../python-runtime';

/** The benchmark table, read for each report. */
export function getBenchmarkFile(env: NodeJS.ProcessEnv = process.env): string {
  return (
    env['BENCHMARK_CSV_PATH'] || path.join(APP_FILES_ROOT, 'data', 'benchmark_daily_changes.csv')
  );
}
