/*
 * Builds the prompt section that tells an agent where historical bars come from and how to ask for
 * them. Paths, base URL, symbol and time are filled in from constants, the configuration and the
 * caller, so the agent can copy the URL or the command and has to supply little more than dates.
 * Nothing is fetched here; the result is plain text.
 */
import { APP_FILES_ROOT } from '../../python-runtime';
import { normalizeSymbol } from '../../shared/symbols';
import { HISTORICAL_DATA_FETCHER, readCopilotConfig } from '../config';
import type { CopilotContext } from '../types';

/** Describes how an agent can fetch bars that are missing from its context. */
export function buildWatchlistCopilotDataFetcherContext({
  context,
  generatedAt,
}: {
  context: CopilotContext;
  /**
   * Goes into the text unchanged under the label "UTC", so the caller has to pass a UTC time.
   */
  generatedAt: string;
}): string {
  // The selected symbol wins over the general one, and || lets an empty string fall through as
  // well as a missing value. If normalizing leaves nothing, the word SYMBOL stands in the URL and
  // the command as a placeholder.
  const symbol = normalizeSymbol(context['selectedSymbol'] || context['symbol']) || 'SYMBOL';
  const { apiBaseUrl } = readCopilotConfig();
  // YYYY-MM-DD stays literal for the agent to replace. The bar size is written 1%20min in the URL
  // because a space must be encoded there, while the command line takes it in quotes.
  return `DATA FETCHER ACCESS:
- Current server time (UTC): ${generatedAt}
- Project working directory: ${APP_FILES_ROOT}
- Historical data fetcher script: ${HISTORICAL_DATA_FETCHER}
- Historical bars HTTP API example: ${apiBaseUrl}/strategy-backtest/historical-bars/${symbol}?startDate=YYYY-MM-DD&endDate=YYYY-MM-DD&barSize=1%20min&extendedHours=true&startTime=04:00:00&endTime=20:00:00
- Fetcher CLI pattern:
  python3 "${HISTORICAL_DATA_FETCHER}" --symbol ${symbol} --start-date YYYY-MM-DD --end-date YYYY-MM-DD --bar-size "1 day"
- For yesterday or an earlier session, resolve the US trading date and fetch real bars: "1 day" for daily values; "1 min" or "5 mins" with extended hours (--extended-hours on the CLI) when the intraday path, the range, or premarket and the open matter. Use the HTTP API first: the CLI pattern reaches Interactive Brokers only.
- The API and the fetcher are a server-side data service. You are only its client: ask for a symbol, dates, a bar size and a session window.
- The service owns provider choice, caches and gap fills. Pass no source or cache routing flags, read no cache or parquet files, and call no broker or Yahoo endpoint yourself.
- When no bars come back, retry only with other user-level parameters. Otherwise say that the service did not provide enough data.
- Never replace missing bars with scraped quote pages or outside technical-analysis pages.
- The output holds JSON bars plus coverage, warnings and timestamps.
- Fetch details are provenance, not the lead of your answer.
- After fetching, read the tape: the opening context, the timing of the high and the low, trend quality, failed or reclaimed levels, volume participation, and who controlled the day.
- Write no separate caveat section. Add a brief inline caveat only when it changes the read.
- Never invent bars, volume, indicators or session statistics.`;
}
