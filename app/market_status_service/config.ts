import { readEnvTimeoutMs } from '../platform/environment';

/** Read at each use. The key isn't one of the settings that the app shows. */
export function readMarketStatusSettings(): { finnhubApiKey: string; timeoutMs: number } {
  const { FINNHUB_API_KEY: finnhubApiKey = '', MARKET_STATUS_TIMEOUT_MS: timeoutMs } = process.env;
  return { finnhubApiKey, timeoutMs: readEnvTimeoutMs(timeoutMs, 8_000) };
}
