/*
 * Shows what the current results are and offers the actions on the scan itself. The badges combine
 * the summary of all scanned rows with the number left after filtering, and are hidden until there
 * are rows. The scan button compares the edited criteria with those of the last scan, to tell the
 * user when the results no longer match the settings. Scans go through the shared scan function
 * and the automatic mode is a flag in the store, so no state is kept here.
 */
import { ArrowLeft, RefreshCw, Timer } from 'lucide-react';
import { formatPriceTime } from '../../../charts';
import { BidiText, useI18n } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { Badge, Button, StatusDot } from '../../../foundation/ui';
import { isSameScan } from '../criteria';
import { formatFigure } from '../figures';
import type { RowSummary } from '../refine';
import { runStockScan } from '../run-scan';
import type { ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';

/**
 * The summary and the shown count are computed by the parent, which needs the same values for
 * other parts of the view.
 */
interface ScannerHeaderProps {
  store: ScannerStore;
  /**
   * Covers all rows, so these counts don't move when a filter changes.
   */
  summary: RowSummary;
  /** The number of rows after filtering. */
  shownCount: number;
  /**
   * Text ready for display. Null leaves its place empty.
   */
  asOfLabel: string | null;
  onBack: () => void;
}

/**
 * With 40 rows of which 12 pass the filters, the first count reads 12/40.
 */
export function ScannerHeader({
  store,
  summary,
  shownCount,
  asOfLabel,
  onBack,
}: ScannerHeaderProps) {
  const { language } = useI18n();
  const strings = useScannerStrings();
  const { rows, criteria, lastScan, isScanning, isAutoScanOn } = useStore(store);
  // Before the first scan there is nothing to compare with, so the criteria don't count as
  // changed.
  const hasChanged = lastScan !== null && !isSameScan(criteria, lastScan.criteria);
  // A running scan suppresses the rescan label and the live dot. If the criteria still differ from
  // the last scan once it ends, both return.
  const needsRescan = hasChanged && !isScanning;

  // The price time is tested against null and undefined rather than for truthiness, so a time of 0
  // would still be shown. The scan button asks for a forced refresh, and void marks its promise as
  // deliberately not awaited.
  return (
    <header className="flex items-start gap-3">
      <div className="flex flex-1 flex-wrap items-center gap-2">
        <Button
          tone="quiet"
          title={strings.backToMarket}
          icon={<ArrowLeft size={14} aria-hidden className="rtl:rotate-180" />}
          onClick={onBack}
        >
          {strings.todaysMarket}
        </Button>
        <h1 className="me-1 text-xl font-semibold">{strings.scanner}</h1>
        <Badge tone="info">{strings.marketData}</Badge>
        {rows.length > 0 && (
          <>
            <Badge>
              <span className="figure">
                {shownCount}/{rows.length}
              </span>{' '}
              {strings.results}
            </Badge>
            <Badge tone="gain">
              {summary.bullish} {strings.bullish}
            </Badge>
            <Badge tone="warn">
              {summary.highOpportunity} {strings.highOpp}
            </Badge>
            <Badge>
              {strings.avg} {formatFigure(summary.meanScore)}
            </Badge>
            {lastScan?.dataTime != null && (
              <Badge>
                {strings.prices}{' '}
                <BidiText as="span">{formatPriceTime(lastScan.dataTime, language)}</BidiText>
                {lastScan.fromCache && ` · ${strings.cached}`}
              </Badge>
            )}
          </>
        )}
      </div>
      <div className="flex items-center gap-2">
        <bdi className="text-sm text-muted tabular-nums">{asOfLabel}</bdi>
        <Button
          tone="primary"
          busy={isScanning}
          title={hasChanged ? strings.scanDirtyTitle : strings.runScan}
          icon={
            needsRescan ? (
              <span className="flex px-1 *:text-on-accent!">
                <StatusDot tone="neutral" live />
              </span>
            ) : (
              <RefreshCw size={14} aria-hidden />
            )
          }
          onClick={() => void runStockScan(store, strings, { forceRefresh: true })}
        >
          {needsRescan ? strings.rescan : strings.scan}
        </Button>
        <Button
          aria-pressed={isAutoScanOn}
          icon={<Timer size={14} aria-hidden />}
          onClick={() => store.set({ isAutoScanOn: !isAutoScanOn })}
        >
          {isAutoScanOn ? strings.autoOn : strings.autoOff}
        </Button>
      </div>
    </header>
  );
}
