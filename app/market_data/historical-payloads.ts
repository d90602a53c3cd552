/** Classifies provider replies as empty or partial, and builds the final payload. */
import type {
  HistoricalBarsPayload,
  HistoricalBarsRequest,
  ProviderBarsPayload,
} from '../shared/historical-bars';
import type { MarketDataProviderId } from '../shared/market-data-providers';
import type { MarketDataProvider } from './types';

const noDataTexts =
  /no bars returned|returned no (historical )?bars|no data (available|returned|found)|data (doesn't|does not) exist for startdate|possibly delisted/i;

/** Whether a message only says that there are no bars, which is no provider failure. */
export function isNoDataMessage(message: string): boolean {
  return noDataTexts.test(message);
}

export function isEmptyPayload({ data, error, warnings, cache }: ProviderBarsPayload): boolean {
  if (data.length > 0) return false;
  if (isNoDataMessage([error, ...warnings].join(' '))) return true;
  return Boolean(cache.empty) && !cache.errors && !cache.fetched;
}

/** Whether there are bars, but some days are missing. */
export function isPartialPayload({ data, cache }: ProviderBarsPayload): boolean {
  const lacksDays =
    Boolean(cache.missingDates?.length) ||
    Boolean(cache.unresolvedDates?.length) ||
    Boolean(cache.errors);
  return data.length > 0 && lacksDays;
}

const createNoBars = () => ({
  data: [],
  count: 0,
  cache: {},
  coverage: { firstBar: null, lastBar: null, daysRequested: 0, daysReturned: 0 },
  timestamp: new Date().toISOString(),
});

export const createEmptyPayload = (
  request: HistoricalBarsRequest,
  warning: string,
): ProviderBarsPayload => ({ success: true, request, ...createNoBars(), warnings: [warning] });

/** Adds the provider's details and the fallback chain. */
export function addProviderDetails(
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

/** `provider` is set if the request named it, so that no other was asked. */
export function createFailurePayload(
  request: HistoricalBarsRequest,
  fallbackChain: MarketDataProviderId[],
  warnings: string[],
  provider: MarketDataProvider | null = null,
): HistoricalBarsPayload {
  const { symbol, startDate, endDate, barSize, extendedHours, whatToShow } = request;
  return {
    success: false,
    ...createNoBars(),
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
    warnings,
  };
}

/** A failure that no provider can avoid, with a code and a message for the user. */
export function createRefusalPayload(
  request: HistoricalBarsRequest,
  fallbackChain: MarketDataProviderId[],
  { error, code }: { error: string; code: string },
): HistoricalBarsPayload {
  return { ...createFailurePayload(request, fallbackChain, [error]), error, code };
}
