/*
 * Builds the market part of a symbol's research from daily bars and the scanner's row, behind a
 * cache file. A recent file with bars is returned as it is. Otherwise the bars are fetched and
 * summarized, the row fills in or overrides figures, and the result is written back. A source that
 * fails adds a warning instead of an error, so a bundle comes out even when both do.
 */
import { errorMessage } from '../shared/errors';
import type { ResearchMarket } from '../shared/research-snapshots';
import { isCryptoPair } from '../shared/symbols';
import { readText } from '../shared/value-readers';
import { fetchResearchHistoricalDailyBars, type DailyBars } from './daily-bars';
import { readJsonCache, researchCachePath, writeJsonCache, type Cached } from './json-cache';
import { mergeScannerRow, summarizeResearchBars } from './market-figures';
import type { ScannerResultsReader } from './scanner-results';
import type { ResearchServices } from './types';

interface ResearchMarketBundle {
  market: ResearchMarket;
  warnings: string[];
}

/** A stored bundle without bars is never served. */
export async function fetchResearchMarketBundle(
  services: ResearchServices & { readScannerResults: ScannerResultsReader },
  symbol: string,
  forceRefresh: boolean,
): Promise<Cached<ResearchMarketBundle>> {
  const { config, readScannerResults } = services;
  const file = researchCachePath(config, `market_${symbol}`);
  const stored = forceRefresh
    ? null
    : await readJsonCache<Partial<ResearchMarketBundle>>(file, config.marketCacheTtlMs);
  if (stored?.value.market?.dailyBars.length) {
    return { ...(stored.value as ResearchMarketBundle), cache: stored.cache };
  }

  const scannerWarnings: string[] = [];
  // Only the row's symbol is put in upper case, so `symbol` must arrive that way to match. A read
  // error becomes a warning, and the bars are still fetched.
  function findScannerRow(): Record<string, unknown> | undefined {
    try {
      return readScannerResults().find((one) => readText(one['symbol']).toUpperCase() === symbol);
    } catch (error) {
      scannerWarnings.push(`Failed to read scanner results: ${errorMessage(error, 'unknown')}`);
      return undefined;
    }
  }

  const row = findScannerRow();
  const fetched = await fetchResearchHistoricalDailyBars(services, symbol).catch(
    (error: unknown): DailyBars => ({
      bars: [],
      source: 'unavailable',
      warnings: [`Historical daily bars unavailable: ${errorMessage(error, 'unknown')}`],
    }),
  );
  const { bars, summary } = summarizeResearchBars(fetched.bars, fetched.missingDates);
  // A crypto pair's change counts from midnight in New York, and its daily bars are UTC days.
  if (summary && isCryptoPair(symbol)) summary.change = summary.changePercent = null;
  const { snapshot, warnings } = row
    ? mergeScannerRow(summary, row, config.scannerRowTtlMs)
    : { snapshot: summary ?? {}, warnings: [] };
  // Without a summary no bar was usable, so the row is the only source left. Where both exist, the
  // source of the bars is named, even if the row supplied some figures.
  const source = summary ? fetched.source : row ? 'scanner_cache' : 'unavailable';
  // A bundle without bars is stored too, but the length check above turns it down, so the next
  // request fetches again.
  return writeJsonCache(file, {
    market: { symbol, source, snapshot, dailyBars: bars },
    warnings: [...fetched.warnings, ...scannerWarnings, ...warnings],
  });
}
