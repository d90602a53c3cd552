import { useEffect, useRef, useState } from 'react';
import { formatPriceTime, MarketIntelligencePage } from '../../charts';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { abortAiStockRead } from './ai-read/ai-reads';
import { useScannerAlerts } from './alerts';
import { AUTO_SCAN_INTERVAL_MS, resolveScannerAiProvider } from './config';
import { ScanResultDetail } from './detail/scan-result-detail';
import { formatScanTime } from './figures';
import { StockScannerView } from './grid/stock-scanner-view';
import { Notices } from './notices';
import { runStockScan } from './run-scan';
import { createScannerStore, findRow, openSymbol, type ScannerStore } from './scanner-store';
import { useScannerStrings } from './strings';

/** Scans on mount, when the language changes, and on a timer if auto-refresh is on. */
function useScans(store: ScannerStore): void {
  const strings = useScannerStrings();
  const isAutoScanOn = useStore(store, (state) => state.isAutoScanOn);

  useEffect(() => void runStockScan(store, strings), [store, strings]);

  useEffect(() => {
    if (!isAutoScanOn) return;
    const timer = setInterval(() => void runStockScan(store, strings), AUTO_SCAN_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [store, strings, isAutoScanOn]);
}

/**
 * The screen of `/stock-scanner`: Today's Market or the scanner's grid, with the detail window of a
 * row.
 */
export function StockScannerPage() {
  const { language } = useI18n();
  const strings = useScannerStrings();
  const [store] = useState(createScannerStore);
  const [view, setView] = useState<'today' | 'scanner'>('today');
  const root = useRef<HTMLDivElement>(null);
  const state = useStore(store);
  const { rows, isScanning, lastScan, error, gaps } = state;
  const selectedRow = findRow(state, state.selectedSymbol);
  useScannerAlerts(store);
  useScans(store);
  useEffect(() => abortAiStockRead, []);
  // The detail closes when its row disappears, and must not reopen when a later scan returns it.
  useEffect(() => {
    if (!selectedRow) store.set({ selectedSymbol: null });
  }, [store, selectedRow]);

  function showView(next: typeof view) {
    setView(next);
    root.current?.scrollIntoView();
  }

  const { scannedAt, dataTime } = lastScan ?? {};
  return (
    <div ref={root}>
      {view === 'today' ? (
        <MarketIntelligencePage
          stocks={rows}
          loading={isScanning}
          error={error}
          gaps={gaps}
          asOfLabel={dataTime ? formatPriceTime(dataTime, language) : null}
          aiProvider={resolveScannerAiProvider()}
          onOpenSymbol={(symbol) => openSymbol(store, symbol)}
          onContinueToScanner={() => showView('scanner')}
          // The server may still keep a scan from before the open.
          onNewSession={() => void runStockScan(store, strings, { forceRefresh: true })}
        />
      ) : (
        <StockScannerView
          store={store}
          asOfLabel={scannedAt ? formatScanTime(scannedAt, language) : null}
          onBack={() => showView('today')}
        />
      )}
      {/* The detail is modal, so it shows the notices itself. The key remounts it for each symbol. */}
      {selectedRow ? (
        <ScanResultDetail
          key={`${selectedRow.symbol} ${language}`}
          store={store}
          result={selectedRow}
        />
      ) : (
        <Notices store={store} />
      )}
    </div>
  );
}
