/** Tells what a provider's answer is worth, and gives answers their final form. */
import type {
  HistoricalBarsPayload,
  HistoricalBarsRequest,
  ProviderBarsPayload,
} from '../shared/historical-bars';
import type { MarketDataProviderId } from '../shared/market-data-providers';
import type { MarketDataProvider } from './types';

const noDataTexts =
  /no bars returned|returned no (historical )?bars|no data (available|returned|found)|data (doesn't|does not) exist for startdate|possibly delisted/i;

/** There is nothing to serve, which is no fault of the provider. */
export function saysNoData(message: string): boolean {
  return noDataTexts.test(message);
}

export function isEmptyAnswer({ data, error, warnings, cache }: ProviderBarsPayload): boolean {
  if (data.length > 0) return false;
  if (saysNoData([error, ...warnings].join(' '))) return true;
  return Boolean(cache.empty) && !cache.errors && !cache.fetched;
}

/** It has bars but still lacks days. */
export function isPartialAnswer({ data, cache }: ProviderBarsPayload): boolean {
  const lacksDays =
    Boolean(cache.missingDates?.length) ||
    Boolean(cache.unresolvedDates?.length) ||
    Boolean(cache.errors);
  return data.length > 0 && lacksDays;
}

export function emptyAnswer(request: HistoricalBarsRequest, warning: string): ProviderBarsPayload {
  return {
    success: true,
    request,
    data: [],
    count: 0,
    cache: {},
    coverage: { firstBar: null, lastBar: null, daysRequested: 0, daysReturned: 0 },
    warnings: [warning],
    timestamp: new Date().toISOString(),
  };
}

/** Adds who answered. */
export function signAnswer(
  provider: MarketDataProvider,
  payload: ProviderBarsPayload,
  fallbackChain: MarketDataProviderId[],
): HistoricalBarsPayload {
  return {
    ...payload,
    warnings: payload.warnings.filter(Boolean),
    provider: provider.id,
    providerLabel: provider.label,
    dataMode: payload.dataMode || provider.dataMode,
    dataDelay: payload.dataDelay ?? provider.dataDelay,
    fallbackChain,
  };
}

/** With a provider when the request named that one, so that nobody else was asked. */
export function failureAnswer(
  request: HistoricalBarsRequest,
  fallbackChain: MarketDataProviderId[],
  warnings: string[],
  provider: MarketDataProvider | null = null,
): HistoricalBarsPayload {
  const { symbol, startDate, endDate, barSize, extendedHours, whatToShow } = request;
  return {
    success: false,
    data: [],
    count: 0,
    error: provider
      ? (warnings.at(-1) ?? 'Market data provider could not satisfy the request.')
      : 'No market data provider could satisfy the request.',
    provider: provider?.id ?? null,
    providerLabel: provider?.label ?? null,
    dataMode: provider?.dataMode ?? null,
    dataDelay: provider?.dataDelay ?? null,
    fallbackChain,
    request: {
      symbol,
      startDate,
      endDate,
      barSize: barSize || '1 min',
      extendedHours: Boolean(extendedHours),
      whatToShow: whatToShow || 'TRADES',
    },
    cache: {},
    coverage: { firstBar: null, lastBar: null, daysRequested: 0, daysReturned: 0 },
    warnings,
    timestamp: new Date().toISOString(),
  };
}

/** No provider can help, and the user should hear why. */
export function refuseRequest(
  request: HistoricalBarsRequest,
  fallbackChain: MarketDataProviderId[],
  { error, code }: { error: string; code: string },
): HistoricalBarsPayload {
  return { ...failureAnswer(request, fallbackChain, [error]), error, code };
}
