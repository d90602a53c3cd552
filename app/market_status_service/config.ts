import { readEnvTimeoutMs } from '../platform/environment';

/** Read at each use. The API key isn't part of the app's settings page. */
export function readMarketStatusSettings(): { finnhubApiKey: string; timeoutMs: number } {
  const { FINNHUB_API_KEY: finnhubApiKey = '', MARKET_STATUS_TIMEOUT_MS: timeoutMs } = process.env;
  return { finnhubApiKey, timeoutMs: readEnvTimeoutMs(timeoutMs, 8_000) };
}
