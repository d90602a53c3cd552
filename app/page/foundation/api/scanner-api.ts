/*
 * Fetches stock scans and the detail of one symbol through `logged`, each with its own message,
 * and types the replies so that callers can read an optional `error` beside the data.
 */
import type { ScannerDetailReply, ScannerFilters, ScannerScanReply } from '../../../shared/scanner';
import { apiHttp } from './api-http';
import { logged } from './logged';

type WithError<Reply> = Reply & { error?: string };

export function fetchScannerScan(
  query: Partial<ScannerFilters>,
): Promise<WithError<ScannerScanReply>> {
  return logged('Error running stock scan:', apiHttp.get('/api/scanner/scan', { query }));
}

export function fetchScannerDetail(symbol: string): Promise<WithError<ScannerDetailReply>> {
  // Encoding keeps a symbol with a slash within one path segment: BRK/B becomes BRK%2FB.
  return logged(
    'Error loading scanner detail:',
    apiHttp.get(`/api/scanner/detail/${encodeURIComponent(symbol)}`),
  );
}
