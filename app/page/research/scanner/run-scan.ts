/*
 * Runs a stock scan and writes its outcome to the page's store, which is the state the steps
 * share. The current criteria become a query, a usable reply replaces the rows together with the
 * details of the scan, and a thrown error becomes a translated message that leaves the rows alone.
 * Server warnings serve two purposes: they explain stale or rate-limited results, and they name
 * the data that is lacking. The scanning flag is set before the request and cleared last, whatever
 * happened.
 */
import { mentionsRateLimit, newestPriceTime, type ScannerScanReply } from '../../../shared/scanner';
import { toMilliseconds } from '../../../shared/value-readers';
import { fetchScannerScan, requestErrorDetails } from '../../foundation/api';
import { trackEvent } from '../../foundation/telemetry';
import { SCAN_ROW_LIMIT } from './config';
import { toScanQuery } from './criteria';
import type { ScannerStore } from './scanner-store';
import type { ScannerStrings } from './strings';
import type { ScanCriteria } from './types';

/**
 * Keeps exact counts out of telemetry: 5 rows give '1_5', 6 give '6_20' and 21 give 'gt_20'.
 */
function resultBucket(count: number): string {
  if (count === 0) return 'none';
  if (count <= 5) return '1_5';
  return count <= 20 ? '6_20' : 'gt_20';
}

/** Translates the server's English error message. */
function explainFailure(reason: string, strings: ScannerStrings): string {
  // Tested first, so a message that mentions both a rate limit and Yahoo Finance is reported as a
  // rate limit.
  if (mentionsRateLimit(reason)) return strings.scanRateLimited;
  if (reason.includes('Yahoo Finance')) return strings.yahooFailed;
  // The two isolate characters keep an English reason from disturbing the text order of a Hebrew
  // sentence.
  return reason ? `${strings.scanRequestFailed}: \u2066${reason}\u2069` : strings.scanRequestFailed;
}

/** Translates warnings such as `Price histories unavailable (20): HTTP 500`. */
function describeGaps(warnings: string[], strings: ScannerStrings): string | null {
  const names: Record<string, string> = {
    'Candidate lists': strings.candidateLists,
    'Price histories': strings.priceHistories,
    'Company profiles': strings.companyProfiles,
  };
  const gaps = warnings.flatMap((warning) => {
    // Without a match, `part` is empty and has no name, so the warning is dropped. The example
    // above gives 'Price histories' and '20'.
    const [, part = '', count] = /^(.+) unavailable \((\d+)\)/.exec(warning) ?? [];
    return names[part] ? `${names[part]} (${count})` : [];
  });
  return gaps.length > 0 ? `${strings.incompleteScan}: ${gaps.join(', ')}` : null;
}

/** Old rows keep their time, whether they come from the server's cache or the page. */
function applyReply(
  store: ScannerStore,
  reply: ScannerScanReply,
  criteria: ScanCriteria,
  strings: ScannerStrings,
): void {
  const { data: rows, cache, warnings = [] } = reply;
  // An empty, rate-limited reply must not wipe rows already on screen, so only the error changes.
  // With no rows to keep, the empty scan is recorded below.
  if (rows.length === 0 && warnings.some(mentionsRateLimit)) {
    store.set({ error: strings.scanRateLimited });
    if (store.get().rows.length > 0) return;
  } else if (cache?.stale) {
    const reason = explainFailure(warnings.at(-1) ?? '', strings);
    const isRateLimit = reason === strings.scanRateLimited;
    store.set({ error: isRateLimit ? reason : `${reason} ${strings.lastScanShown}` });
  }
  const fetchedAt = toMilliseconds(reply.timestamp ?? reply.serverTimestamp);
  store.set({
    rows,
    gaps: describeGaps(warnings, strings),
    lastScan: {
      criteria,
      scannedAt: cache?.stale ? fetchedAt : Date.now(),
      dataTime: newestPriceTime(rows),
      fromCache: cache?.fromCache ?? false,
    },
  });
}

/** Scans with the current criteria. A failure keeps the rows and sets the error message. */
export async function runStockScan(
  store: ScannerStore,
  strings: ScannerStrings,
  { forceRefresh = false } = {},
): Promise<void> {
  // Read once before the request, so `lastScan` names the criteria that were sent even if the user
  // changes them meanwhile.
  const { criteria } = store.get();
  const usage = { feature: 'scanner', action: forceRefresh ? 'force_refresh' : 'scan' };
  store.set({ isScanning: true, error: null });
  trackEvent('scanner_run', { ...usage, status: 'started' });
  try {
    const query = {
      ...toScanQuery(criteria),
      limit: SCAN_ROW_LIMIT,
      includeExtended: false,
      forceRefresh,
    };
    const reply = await fetchScannerScan(query);
    // Throwing sends an unsuccessful reply down the same path as a failed request.
    if (!reply.success || !Array.isArray(reply.data)) throw new Error(reply.error);
    applyReply(store, reply, criteria, strings);
    trackEvent('scanner_run', {
      ...usage,
      status: 'success',
      result_bucket: resultBucket(reply.data.length),
    });
  } catch (error) {
    trackEvent('scanner_run', { ...usage, status: 'error' });
    store.set({ error: explainFailure(requestErrorDetails(error, ''), strings) });
  } finally {
    store.set({ isScanning: false });
  }
}
