import { existsSync } from 'node:fs';
import type { Interpreters } from '../python-runtime';
import { AppError, errorMessage } from '../shared/errors';
import { etDateOf } from '../shared/market-time';
import { isRecent } from '../shared/recency';
import { isScannerAlert, type ScannerFilters, type ScannerRow } from '../shared/scanner';
import { isRecord, readList } from '../shared/value-readers';
import { readBreadthTrend, recordBreadthSample } from './breadth-trend';
import type { ScannerConfig } from './config';
import { normalizeScannerSymbolParam } from './filters';
import { createScanStore, isRateLimitedEmpty } from './scan-store';
import { buildDetailArguments, buildScanArguments, runScannerScript } from './script';
import type { CacheEntry, ScannerAnswer, ScannerChildResult } from './types';

export interface ScannerServiceOptions extends ScannerConfig {
  getInterpreters?: () => Interpreters;
  now?: () => number;
}

export type ScannerService = ReturnType<typeof createYfOpportunityScannerService>;

function alertsOf(entry: CacheEntry | null): ScannerRow[] {
  const rows = readList(entry?.document['data']).filter((row): row is ScannerRow => isRecord(row));
  return rows.filter(isScannerAlert);
}

/** Runs the scanner script on request, and caches what it returns. Nothing scans by itself. */
export function createYfOpportunityScannerService(options: ScannerServiceOptions) {
  const { scriptPath, breadthTrendFile, cacheTtlMs, scannerConfigDefaults } = options;
  const { now = Date.now } = options;
  const scans = createScanStore(options.resultsFile, scannerConfigDefaults.limit);
  const details = new Map<string, CacheEntry>();
  let overview: CacheEntry | null = null;
  let onScan: (newAlerts: ScannerRow[]) => void = () => undefined;

  const isFresh = ({ time }: CacheEntry) => isRecent(time, cacheTtlMs, now());

  function requireScript(): void {
    if (!existsSync(scriptPath)) {
      throw new AppError(`Opportunity scanner script not found: ${scriptPath}`);
    }
  }

  async function run(args: string[]): Promise<CacheEntry> {
    return { document: await runScannerScript(scriptPath, args, options), time: now() };
  }

  function answer({ document, time }: CacheEntry, fromCache: boolean): ScannerAnswer {
    const updatedAt = new Date(time).toISOString();
    return { ...document, cache: { fromCache, ttlMs: cacheTtlMs, updatedAt } };
  }

  function withWarning(base: ScannerAnswer, warning: string): ScannerAnswer {
    return { ...base, warnings: [...readList(base['warnings']), warning] };
  }

  function answerStale(entry: CacheEntry, warning: string): ScannerAnswer {
    const base = answer(entry, true);
    return withWarning({ ...base, cache: { ...base.cache, stale: true } }, warning);
  }

  const startedAt = now();
  const isOfToday = ({ time }: CacheEntry) => etDateOf(time) === etDateOf(now());
  /**
   * The alerts of today's last scan, as they are shown without a date. A scan from before a restart
   * counts only while it is fresh.
   */
  const getAlerts = () =>
    alertsOf(scans.find((scan) => isFresh(scan) || (scan.time >= startedAt && isOfToday(scan))));

  async function invoke(filters: ScannerFilters): Promise<ScannerAnswer> {
    requireScript();
    const key = scans.keyOf(filters);
    const findStale = () => scans.find((scan) => scan.key === key);
    const cached = !filters.forceRefresh && scans.find((scan) => scan.key === key && isFresh(scan));
    if (cached) return answer(cached, true);

    let fresh: CacheEntry;
    try {
      fresh = await run(buildScanArguments(filters));
    } catch (error) {
      const stale = findStale();
      if (!stale) throw error;
      return answerStale(stale, `Fresh scanner refresh failed: ${errorMessage(error, 'unknown')}`);
    }
    if (isRateLimitedEmpty(fresh.document)) {
      const stale = findStale();
      const prefix = 'Fresh scanner refresh was rate-limited';
      return stale && readList(stale.document['data']).length > 0
        ? answerStale(stale, `${prefix}; showing cached scanner results.`)
        : withWarning(
            answer(fresh, false),
            `${prefix} and no cached scanner results were available.`,
          );
    }

    const known = new Set(getAlerts().map(({ symbol }) => symbol));
    await scans.save({ ...fresh, key });
    onScan(alertsOf(fresh).filter(({ symbol }) => !known.has(symbol)));
    return answer(fresh, false);
  }

  async function invokeDetail(text: string, { forceRefresh = false } = {}): Promise<ScannerAnswer> {
    requireScript();
    const symbol = normalizeScannerSymbolParam(text);
    if (!symbol) throw new AppError('A valid scanner detail symbol is required.');
    for (const [known, entry] of details) if (!isFresh(entry)) details.delete(known);
    const cached = !forceRefresh && details.get(symbol);
    if (cached) return answer(cached, true);
    const fresh = await run(buildDetailArguments(symbol));
    details.set(symbol, fresh);
    return answer(fresh, false);
  }

  async function invokeMarketOverview({ forceRefresh = false } = {}): Promise<ScannerAnswer> {
    requireScript();
    const cached = !forceRefresh && overview && isFresh(overview) ? overview : null;
    const entry = cached ?? (await run(['--market-overview']));
    if (!cached) {
      overview = entry;
      await recordBreadthSample(breadthTrendFile, entry.document, entry.time);
    }
    const breadthTrend = await readBreadthTrend(breadthTrendFile, now());
    const document: ScannerChildResult = { ...entry.document, breadthTrend };
    return answer({ ...entry, document }, cached !== null);
  }

  return {
    defaults: scannerConfigDefaults,
    invoke,
    invokeDetail,
    invokeMarketOverview,
    getAlerts,
    /** Called after each new scan with the alerts for symbols that had none in the previous one. */
    setScanListener: (listener: typeof onScan) => void (onScan = listener),
  };
}
