/*
 * Assembles the scanner page from its bars, notices and results. Rows and filters come from the
 * store, and two values are derived from them: the filtered rows for the grid and a summary of all
 * rows for the header and highlights. The child bars write to the store, which renders this view
 * again with new derived values.
 */
import { useMemo } from 'react';
import { useStore } from '../../../foundation/store';
import { EmptyState, Notice, Spinner } from '../../../foundation/ui';
import { refineRows, summarizeRows } from '../refine';
import { openSymbol, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import { AlertsStrip } from './alerts-strip';
import { Highlights } from './highlights';
import { RefineBar } from './refine-bar';
import { ResultsGrid } from './results-grid';
import { ScannerHeader } from './scanner-header';
import { UniverseBar } from './universe-bar';

interface StockScannerViewProps {
  store: ScannerStore;
  asOfLabel: string | null;
  onBack: () => void;
}

export function StockScannerView({ store, asOfLabel, onBack }: StockScannerViewProps) {
  const strings = useScannerStrings();
  const { rows, filters, isScanning, error, gaps } = useStore(store);
  // Recomputed only when the rows or filters are different objects, so the store must replace them
  // rather than change them in place.
  const refined = useMemo(() => refineRows(rows, filters), [rows, filters]);
  // Depends on the rows alone, so moving a filter doesn't recompute it.
  const summary = useMemo(() => summarizeRows(rows), [rows]);
  // Tests the unfiltered rows. The refine bar therefore stays when the filters hide everything,
  // and the user can still loosen them.
  const hasRows = rows.length > 0;

  // Earlier rows stay visible during a rescan, and the spinner appears only when there are none.
  // The empty message tells rows hidden by filters from a scan without results.
  return (
    <div className="mx-auto flex max-w-[110rem] flex-col gap-3 p-4">
      <ScannerHeader
        store={store}
        summary={summary}
        shownCount={refined.length}
        asOfLabel={asOfLabel}
        onBack={onBack}
      />
      <div className="divide-y divide-line rounded-md border border-line bg-card">
        <UniverseBar store={store} />
        {hasRows && <RefineBar store={store} />}
      </div>
      {hasRows && <Highlights summary={summary} onOpen={(symbol) => openSymbol(store, symbol)} />}
      <AlertsStrip store={store} />
      <Notice>{error}</Notice>
      <Notice tone="warn">{gaps}</Notice>
      <div className="overflow-clip rounded-md border border-line bg-card shadow-card">
        {refined.length > 0 ? (
          <ResultsGrid store={store} rows={refined} />
        ) : isScanning && !hasRows ? (
          <div className="py-16 text-center">
            <Spinner label={strings.scanningMarkets} />
          </div>
        ) : (
          <EmptyState
            title={hasRows ? strings.noQuickResults : strings.noResults}
            className="py-16"
          />
        )}
      </div>
    </div>
  );
}
