import { AppError } from '../../../shared/errors';
import type { HistoricalBarsPayload } from '../../../shared/historical-bars';
import type { MarketBar } from '../../../shared/market-bars';
import type { MarketDataStatusReply } from '../../../shared/market-data-providers';
import type { OhlcDataReply } from '../../../shared/ohlc-data';
import { apiHttp } from './api-http';
import { cachedRequest, type RequestTable } from './cached-request';
import { logged } from './logged';
import { STATUS_TIMEOUT_MS } from './status-timeout';

/** Many panels chart the same day, so they share one request. */
const SHARED_MS = 10_000;
const dayCharts: RequestTable<OhlcDataReply> = new Map();

interface BarsSource {
  provider?: string;
  profile?: string;
  dataMode?: string;
  /** Allows another bar size when this one is unavailable. */
  allowBarSizeFallback?: boolean;
}

export interface DayChartRequest extends BarsSource {
  /** `1 min` by default. */
  barSize?: string;
  /** `1 D` by default. */
  duration?: string;
  extendedHours?: boolean;
  /** Time-of-day window, HH:MM. */
  startTime?: string;
  endTime?: string;
  forceRefresh?: boolean;
  /** The server handles `interactive` requests first. */
  priority?: 'interactive' | 'background';
}

/** The bars of one trading day. The reply may say `success: false`. */
export function getTradingMonitorOhlc(
  symbol: string,
  date: string,
  request: DayChartRequest = {},
): Promise<OhlcDataReply> {
  const ticker = symbol.trim().toUpperCase();
  // In a fixed order, so that equal requests have equal keys.
  const query = {
    date,
    barSize: request.barSize ?? '1 min',
    duration: request.duration ?? '1 D',
    testMode: false,
    extendedHours: request.extendedHours ?? false,
    forceRefresh: request.forceRefresh ?? false,
    startTime: request.startTime,
    endTime: request.endTime,
    provider: request.provider,
    profile: request.profile,
    dataMode: request.dataMode,
    allowBarSizeFallback: request.allowBarSizeFallback,
    priority: request.priority,
  };
  const path = `/api/trading-monitor/ohlc-data/${encodeURIComponent(ticker)}`;
  return cachedRequest(dayCharts, JSON.stringify([ticker, query]), SHARED_MS, () =>
    logged('Error fetching trading monitor OHLC data:', apiHttp.get(path, { query })),
  );
}

export interface PastBarsRequest extends BarsSource {
  /** YYYY-MM-DD in Eastern Time, inclusive. */
  startDate: string;
  endDate: string;
  /** `1 min` by default. */
  barSize?: string;
  /** True by default. */
  extendedHours?: boolean;
  /** Time-of-day window for each day, HH:MM. */
  startTime?: string;
  endTime?: string;
  forceRefresh?: boolean;
  whatToShow?: string;
}

/** Fetches historical bars. A rejected request resolves with `success: false` and the reason. */
export function getHistoricalBarsForBacktest(
  symbol: string,
  request: PastBarsRequest,
): Promise<HistoricalBarsPayload> {
  const query = {
    ...request,
    barSize: request.barSize ?? '1 min',
    extendedHours: request.extendedHours ?? true,
    forceRefresh: request.forceRefresh ?? false,
    whatToShow: request.whatToShow ?? 'TRADES',
  };
  return logged(
    'Error fetching historical bars for backtest:',
    apiHttp.get(`/api/strategy-backtest/historical-bars/${encodeURIComponent(symbol)}`, {
      query,
      acceptsStatus: (status) => status >= 400 && status < 500,
    }),
  );
}

/** The bars, oldest first. Throws the server's reasons when it could load none. */
export function readPastBars(reply: Partial<HistoricalBarsPayload>): MarketBar[] {
  const { data = [], warnings = [], error } = reply;
  if (data.length === 0 && error) throw new AppError(warnings.join(' ') || error);
  return data.toSorted((left, right) => left.date.localeCompare(right.date));
}

export function getMarketDataProviders(): Promise<MarketDataStatusReply> {
  return apiHttp.get('/api/market-data/providers', { timeoutMs: STATUS_TIMEOUT_MS });
}
