/*
 * Gathers the settings of stock research into one object, from environment variables with defaults
 * and from fixed values. Two local helpers read the cache lifetimes and the base URLs in a uniform
 * way. The exported type is inferred from the returned object, so a field added there becomes part
 * of the type without a second edit.
 */
import path from 'node:path';
import {
  isNonNegativeInteger,
  isPositive,
  readEnvNumber,
  readEnvTimeoutMs,
} from '../platform/environment';
import {
  APP_FILES_ROOT,
  resolveConfiguredDataPath,
  resolveRuntimeDataPath,
} from '../python-runtime';

const MINUTE_MS = 60_000;
/**
 * The longest default, 30 days, is 2,592,000,000 ms. That is more than a setTimeout delay can
 * hold, so use these lifetimes to compare ages, not as timers.
 */
const HOUR_MS = 60 * MINUTE_MS;

export type ResearchConfig = ReturnType<typeof readResearchConfig>;

/** Read once at start. */
export function readResearchConfig(appVersion: string, env = process.env) {
  const ttl = (name: string, fallbackMs: number) =>
    readEnvNumber(env[name], fallbackMs, isPositive);
  // An empty variable also gets the fallback. Trailing slashes are cut, so that a path starting
  // with "/" can be appended.
  const baseUrl = (name: string, fallback: string) => (env[name] || fallback).replace(/\/+$/, '');
  return {
    /** Stored with the figures: another version may read them from the same data in another way. */
    appVersion,
    cacheDir: resolveRuntimeDataPath('data', 'stock_research', 'cache'),
    marketCacheTtlMs: ttl('RESEARCH_MARKET_CACHE_TTL_MS', 5 * MINUTE_MS),
    scannerRowTtlMs: ttl('RESEARCH_SCANNER_MARKET_TTL_MS', 30 * MINUTE_MS),
    scannerResultsFile: resolveConfiguredDataPath(
      env['SCANNER_RESULTS_FILE'],
      'scanner_results.json',
    ),
    descriptionTtlMs: ttl('COMPANY_DESC_CACHE_TTL_MS', 30 * 24 * HOUR_MS),
    sec: {
      // The SEC refuses any agent that isn't of the form "Name contact@example.com".
      userAgent: env['SEC_USER_AGENT'] || `Nimbrel/${appVersion} support@nimbrel.example`,
      webBaseUrl: baseUrl('SEC_WEB_BASE_URL', 'https://www.sec.gov'),
      dataBaseUrl: baseUrl('SEC_DATA_BASE_URL', 'https://data.sec.gov'),
      cacheTtlMs: ttl('RESEARCH_SEC_CACHE_TTL_MS', 12 * HOUR_MS),
      timeoutMs: 15_000,
    },
    fundamentals: {
      script: path.join(APP_FILES_ROOT, 'ib_fundamentals.py'),
      timeoutMs: readEnvTimeoutMs(env['IB_FUNDAMENTALS_TIMEOUT_MS'], 30_000),
      cacheTtlMs: ttl('IB_FUNDAMENTALS_CACHE_TTL_MS', 12 * HOUR_MS),
      clientId: readEnvNumber(env['IB_FUNDAMENTALS_CLIENT_ID'], 931, isNonNegativeInteger),
    },
  };
}
