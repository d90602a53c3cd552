import { addDays } from './calendar-dates';
import type { MarketBar } from './market-bars';
import type { MarketDataMode, MarketDataProviderId } from './market-data-providers';

/** Bars of one symbol over a range of trading dates. Dates and times are Eastern Time. */
export interface HistoricalBarsRequest {
  symbol?: string;
  /** YYYY-MM-DD, inclusive. */
  startDate?: string;
  endDate?: string;
  barSize?: string;
  /** With premarket and after-hours bars. */
  extendedHours?: boolean;
  /** Time-of-day window for each day, HH:MM or HH:MM:SS. */
  startTime?: string;
  endTime?: string;
  whatToShow?: string;
  forceRefresh?: boolean;
  /** Allows another bar size when this one is unavailable. */
  allowBarSizeFallback?: boolean;
  /** `interactive`, `high`, `user` and `chart` go first; `background`, `low` and `preload` last. */
  priority?: string;
  requestPriority?: string;
  /** Uses only this provider, without fallback. */
  provider?: string;
  /** Names a provider whose chain is used. */
  dataProvider?: string;
  marketDataProvider?: string;
  /** `delayed`, `live`, `auto` or the name of a provider. */
  dataMode?: string;
  profile?: string;
  clientId?: number;
  historicalTimeoutMs?: number;
  timeoutMs?: number;
  host?: string;
  port?: number;
  parquetRoot?: string;
  /** Callers may add fields for one provider. */
  [field: string]: unknown;
}

/** Where the bars came from, counted in days. Dates are YYYY-MM-DD in Eastern Time. */
export interface HistoricalBarsCache {
  hits?: number;
  misses?: number;
  fetched?: number;
  errors?: number;
  empty?: number;
  cachedDates?: string[];
  fetchedDates?: string[];
  missingDates?: string[];
  unresolvedDates?: string[];
  cacheMissDates?: string[];
  skippedDates?: string[];
  /**
   * The unresolved days for which the provider has no prices, although it has those before and
   * after.
   */
  lostDates?: string[];
  cacheStore?: string;
}

export interface HistoricalBarsCoverage {
  /** Dates of the first and last bar. */
  firstBar: string | null;
  lastBar: string | null;
  daysRequested: number;
  daysReturned: number;
}

/** The error code when no provider is at fault. `error` describes the problem with the symbol. */
export const UNSUPPORTED_SYMBOL = 'UNSUPPORTED_SYMBOL';

/** A provider's response, before the router adds the provider's id. */
export interface ProviderBarsPayload {
  success: boolean;
  request: Record<string, unknown>;
  /** Oldest first; empty after a failure. */
  data: MarketBar[];
  count: number;
  cache: HistoricalBarsCache;
  coverage: HistoricalBarsCoverage;
  warnings: string[];
  error?: string;
  code?: string;
  timestamp: string;
  /** Diagnostics of a helper process. */
  stderr?: string;
  dataMode?: MarketDataMode | null;
  dataDelay?: number | null;
}

export interface HistoricalBarsPayload extends ProviderBarsPayload {
  /**
   * Ids joined by "+" when bars of several providers were merged. Null when no provider responded.
   */
  provider: string | null;
  /** Labels joined by " + " likewise. */
  providerLabel: string | null;
  dataMode: MarketDataMode | null;
  /** Seconds. */
  dataDelay: number | null;
  fallbackChain: MarketDataProviderId[];
}

const MAX_RECOVERY_DAYS = 7;

/**
 * Returns the days that are missing, up to `today`, and may still come. A day that the provider lost
 * long ago won't.
 */
export function listAwaitedDays(
  { missingDates = [], lostDates = [] }: HistoricalBarsCache,
  today: string,
): string[] {
  const isGivenUp = (date: string) =>
    lostDates.includes(date) && date < addDays(today, -MAX_RECOVERY_DAYS);
  return missingDates.filter((date) => !isGivenUp(date));
}

/** Whether a day between two others is missing, so that a change between them isn't one day's. */
export function isDayMissingBetween(
  earlier: string,
  later: string,
  missingDates: readonly string[] = [],
): boolean {
  return missingDates.some((date) => date > earlier && date < later);
}
