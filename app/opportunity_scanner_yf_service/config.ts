/** The scanner's settings, read once at start. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { isPositive, readEnvNumber, readEnvTimeoutMs } from '../platform/environment';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT, resolveConfiguredDataPath } from '../python-runtime';
import { errorMessage } from '../shared/errors';
import { firstPresent, isRecord, readRecord, toAmountOrNull } from '../shared/value-readers';

export const logger = createLogger('Scanner');

const DEFAULT_LIMIT = 20;
const DEFAULT_MAX_LIMIT = 200;
export const DEFAULT_CANDIDATE_LIMIT = 80;
export const DEFAULT_DEEP_LIMIT = 30;

export type ScannerConfigDefaults = ReturnType<typeof loadScannerConfigDefaults>;

function readConfigFile(file: string): Record<string, unknown> {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return readRecord(content);
  } catch (error) {
    logger.warn(`Could not read config defaults from ${file}: ${errorMessage(error, 'unknown')}`);
    return {};
  }
}

/** The section `api_defaults` wins over `scanner`. An unreadable file leaves every default. */
export function loadScannerConfigDefaults(
  file = path.join(APP_FILES_ROOT, process.env['SCANNER_CONFIG_FILE'] || 'scanner_config.json'),
) {
  const content = readConfigFile(file);
  const read = (sections: string[], keys: string[]) => {
    const section = firstPresent(content, sections);
    return isRecord(section) ? firstPresent(section, keys) : null;
  };
  const find = (apiKeys: string[], scannerKeys = apiKeys) =>
    read(['api_defaults', 'apiDefaults'], apiKeys) ?? read(['scanner'], scannerKeys);

  const limit = toAmountOrNull(find(['limit'])) || DEFAULT_LIMIT;
  const maxLimit = toAmountOrNull(find(['max_limit', 'maxLimit'])) ?? 0;
  const sortBy = find(['sort_by', 'sortBy'], ['sort_by']);
  return {
    limit,
    maxLimit: Math.max(maxLimit, limit, DEFAULT_MAX_LIMIT),
    minCap: toAmountOrNull(find(['min_cap', 'minCap'], ['min_market_cap'])),
    minPrice: toAmountOrNull(find(['min_price', 'minPrice'], ['min_price'])),
    maxPrice: toAmountOrNull(find(['max_price', 'maxPrice'], ['max_price'])),
    sortBy: typeof sortBy === 'string' ? sortBy : 'opportunityScore',
    scannerRows: toAmountOrNull(read(['filters'], ['scanner_rows', 'scannerRows'])),
    deepLimit: toAmountOrNull(find(['deep_limit', 'deepLimit'])) ?? DEFAULT_DEEP_LIMIT,
  };
}

export type ScannerConfig = ReturnType<typeof readScannerConfig>;

export function readScannerConfig(env = process.env) {
  return {
    scriptPath: path.join(APP_FILES_ROOT, 'opportunity_scanner_yf.py'),
    resultsFile: resolveConfiguredDataPath(
      env['OPPORTUNITY_SCANNER_YF_RESULTS_FILE'],
      'opportunity_scanner_yf_results.json',
    ),
    breadthTrendFile: resolveConfiguredDataPath(
      env['MARKET_BREADTH_TREND_FILE'],
      'market_breadth_trend.json',
    ),
    cacheTtlMs: readEnvNumber(env['YF_SCANNER_CACHE_TTL_MS'], 300_000, isPositive),
    timeoutMs: readEnvTimeoutMs(env['YF_SCANNER_TIMEOUT_MS'], 180_000),
    scannerConfigDefaults: loadScannerConfigDefaults(),
  };
}
