import type { ScannerRow } from '../../../shared/scanner';
import { createStore, type Store } from '../../foundation/store';
import { addToStoredWatchlist } from '../../watchlist';
import { loadDismissedSymbols } from './alerts';
import { loadCriteria, saveCriteria } from './criteria';
import { noFilters } from './refine';
import type { ScannerStrings } from './strings';
import type { LastScan, Notice, ScanCriteria, ScanResult } from './types';

const loadState = () => ({
  rows: [] as ScanResult[],
  // The page scans on mount.
  isScanning: true,
  error: null as string | null,
  /** What the last scan couldn't fetch. */
  gaps: null as string | null,
  lastScan: null as LastScan | null,
  criteria: loadCriteria(),
  filters: noFilters,
  isAutoScanOn: false,
  selectedSymbol: null as string | null,
  alerts: [] as ScanResult[],
  dismissedSymbols: loadDismissedSymbols(),
  isSoundOn: true,
  notices: [] as Notice[],
});
type ScannerState = ReturnType<typeof loadState>;

/** State of the scanner page; one store per mount. */
export type ScannerStore = Store<ScannerState>;

export const createScannerStore = (): ScannerStore => createStore(loadState());

export function changeCriteria(store: ScannerStore, change: Partial<ScanCriteria>): void {
  const criteria = { ...store.get().criteria, ...change };
  store.set({ criteria });
  saveCriteria(criteria);
}

export function findRow(
  { rows, alerts }: ScannerState,
  symbol: string | null,
): ScanResult | undefined {
  return [...rows, ...alerts].find((row) => row.symbol === symbol);
}

/**
 * Does nothing for a symbol that is neither a row nor an alert, so that a later scan can't open it.
 */
export function openSymbol(store: ScannerStore, symbol: string): void {
  if (findRow(store.get(), symbol)) store.set({ selectedSymbol: symbol });
}

/** Other rows keep their identity, since the open row reloads its detail when it changes. */
export function mergeScanDetail(store: ScannerStore, detail: ScannerRow): void {
  const merge = (row: ScanResult): ScanResult =>
    row.symbol === detail.symbol
      ? {
          ...row,
          ...detail,
          indicators: { ...row.indicators, ...detail.indicators },
          extendedDataLoaded: true,
        }
      : row;
  store.set(({ rows, alerts }) => ({ rows: rows.map(merge), alerts: alerts.map(merge) }));
}

const watchlistNotices = {
  added: { text: 'addedWatchlist', tone: 'gain' },
  listed: { text: 'alreadyWatchlist', tone: 'info' },
  failed: { text: 'notAddedWatchlist', tone: 'loss' },
} as const;

export function addToWatchlist(store: ScannerStore, symbol: string, strings: ScannerStrings): void {
  const { text, tone } = watchlistNotices[addToStoredWatchlist(symbol, 'stock-scanner')];
  const notice = { id: Date.now() + Math.random(), message: `${symbol} ${strings[text]}`, tone };
  store.set(({ notices }) => ({ notices: [...notices, notice] }));
}
