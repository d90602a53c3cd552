/** A year of daily bars: from Yahoo Finance, else from Interactive Brokers. */
import { extractStderrTail } from '../ai_service';
import { buildBarsArguments, HISTORICAL_DATA_FETCHER_SCRIPT } from '../market_data';
import { runWithEachInterpreter } from '../python-runtime';
import { addDays, toCalendarDate } from '../shared/calendar-dates';
import { AppError, errorMessage } from '../shared/errors';
import { UNSUPPORTED_SYMBOL, type HistoricalBarsCache } from '../shared/historical-bars';
import { parseJsonRecord } from '../shared/json';
import { readList, readRecord, readText } from '../shared/value-readers';
import type { ResearchServices } from './types';

/**
 * Slightly more than a year: a window ending on 2025-06-30 starts on 2024-06-25.
 */
const WINDOW_DAYS = 370;
const FETCHER_TIMEOUT_MS = 20_000;

interface BarsRequest {
  symbol: string;
  startDate: string;
  endDate: string;
}

/**
 * The warnings also tell why Yahoo Finance was passed over when the bars come from Interactive
 * Brokers. Only the Yahoo result sets missingDates.
 */
export interface DailyBars {
  bars: unknown[];
  /** Trading days whose prices the source has lost, or refused. */
  missingDates?: string[] | undefined;
  source: string;
  warnings: string[];
}

/** After a failed request only the cached days are left. Without many, the high isn't the year's. */
const MAX_MISSING_DAYS = 5;
/**
 * Lost days don't count against the limit: with 4 lost days, 9 unresolved ones are accepted and 10
 * are not. The empty defaults matter for the Python fetcher, whose reply may have no cache record.
 */
const lacksDays = ({ unresolvedDates = [], lostDates = [] }: HistoricalBarsCache) =>
  unresolvedDates.length > lostDates.length + MAX_MISSING_DAYS;

async function fetchResearchMarketDataDailyBars(
  { marketData }: ResearchServices,
  request: BarsRequest,
): Promise<DailyBars> {
  const { success, error, code, data, cache, warnings, provider } =
    await marketData.getHistoricalBars({
      ...request,
      barSize: '1 day',
      extendedHours: false,
      whatToShow: 'TRADES',
      provider: 'yahoo',
      dataMode: 'delayed',
    });
  // A successful reply with too many gaps is refused as well, so that the caller turns to the
  // other source. The code is passed on because the caller checks it for UNSUPPORTED_SYMBOL.
  if (!success || lacksDays(cache)) {
    throw new AppError(error || warnings[0] || 'Yahoo Finance daily bars request failed', { code });
  }
  if (data.length === 0) throw new AppError(warnings[0] || 'Yahoo Finance returned no daily bars');
  const source = `${provider ?? 'market_data'}_historical`;
  return { bars: data, missingDates: cache.unresolvedDates, source, warnings };
}

async function fetchIbResearchHistoricalDailyBars(
  { getInterpreters }: ResearchServices,
  request: BarsRequest,
): Promise<DailyBars> {
  const args = buildBarsArguments({ ...request, barSize: '1 day' });
  const options = { timeoutMs: FETCHER_TIMEOUT_MS, getInterpreters };
  // This first message survives only if the loop gets no run at all. Each failed run replaces it,
  // so the error thrown at the end describes the last one.
  let failure = 'No Python interpreter available for historical bars';
  for await (const run of runWithEachInterpreter(HISTORICAL_DATA_FETCHER_SCRIPT, args, options)) {
    const payload = parseJsonRecord(run.stdout);
    // The timeout is checked before the payload, since a run that was cut off may leave partial
    // output that would be reported as invalid JSON.
    if (run.timedOut) failure = 'IB historical request timed out';
    else if (!payload) failure = 'Historical fetcher returned invalid JSON';
    else {
      if (payload['success'] && !lacksDays(readRecord(payload['cache']))) {
        return { bars: readList(payload['data']), source: 'ib_historical', warnings: [] };
      }
      // The first text that isn't empty wins, from the script's own error down to the fixed
      // sentence.
      failure =
        readText(payload['error']) ||
        readText(readList(payload['warnings'])[0]) ||
        extractStderrTail(run.stderr) ||
        'Historical fetcher returned unsuccessful response';
    }
  }
  throw new AppError(failure);
}

/**
 * Yahoo Finance is asked first and Interactive Brokers only after it fails, both for the same
 * dates.
 */
export async function fetchResearchHistoricalDailyBars(
  services: ResearchServices,
  symbol: string,
): Promise<DailyBars> {
  const endDate = toCalendarDate(Date.now());
  const request = { symbol, startDate: addDays(endDate, -WINDOW_DAYS), endDate };
  let yahooFailure: string;
  try {
    return await fetchResearchMarketDataDailyBars(services, request);
  } catch (error) {
    // An unsupported symbol ends the search here, without starting the Python fetcher.
    if (error instanceof AppError && error.code === UNSUPPORTED_SYMBOL) throw error;
    yahooFailure = `Yahoo daily bars unavailable: ${errorMessage(error, 'unknown')}`;
  }
  try {
    const result = await fetchIbResearchHistoricalDailyBars(services, request);
    // The reason for the fallback comes before the warnings of the result.
    return { ...result, warnings: [yahooFailure, ...result.warnings] };
  } catch (error) {
    // Both reasons are joined, because the second failure alone would hide why the first source
    // gave nothing.
    throw new AppError(
      `${yahooFailure}; IB daily bars unavailable: ${errorMessage(error, 'unknown')}`,
    );
  }
}
