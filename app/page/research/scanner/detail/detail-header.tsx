/*
 * Fills the heading of the detail window with the row's price, change, signal and score, next to
 * the buttons that act on it. Everything shown comes from the row, while the buttons pass the
 * store and the symbol to shared scanner actions. The middle part with the score and the
 * description shrinks and is clipped first, so that the price and the buttons keep their room.
 */
import { BellOff, ListPlus } from 'lucide-react';
import { isScannerAlert } from '../../../../shared/scanner';
import {
  absentFigure,
  formatMoney,
  formatSignedFixed,
  formatSignedPercent,
  isFigure,
} from '../../../foundation/format';
import { Badge, Button, changeColor, classNames } from '../../../foundation/ui';
import { dismissAlerts } from '../alerts';
import { AlertLevelDot, EtfTag, OpportunityScoreBar, SignalBadge } from '../badges';
import { addToWatchlist, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { ScanResult } from '../types';

/** The quote, the signal and the actions of the open row. */
export function DetailHeader({ store, row }: { store: ScannerStore; row: ScanResult }) {
  const strings = useScannerStrings();
  const { symbol, change } = row;
  // The industry stands in only when the sector is the text `N/A`. Empty parts are removed before
  // joining, so no separator is left hanging: `Acme`, `N/A` and `Steel` give `Acme · Steel`.
  const about = [row.name, row.sector === 'N/A' ? row.industry : row.sector].filter(Boolean);
  // The percentage depends on the absolute change: without `change`, one placeholder replaces
  // both. The summary badge stays until the row's extended data has loaded, and the dismiss button
  // appears only for rows that count as alerts.
  return (
    <div className="flex items-center gap-3">
      <AlertLevelDot level={row.alertLevel} />
      <span className="figure text-xl font-semibold">{symbol}</span>
      <EtfTag quoteType={row.quoteType} />
      <SignalBadge signal={row.signal} />
      <span className="figure text-lg font-semibold">{formatMoney(row.price)}</span>
      <span className={classNames('figure', changeColor(change))}>
        {isFigure(change)
          ? `${formatSignedFixed(change)} (${formatSignedPercent(row.changePercent)})`
          : absentFigure}
      </span>
      <div className="flex min-w-0 flex-1 items-center gap-3 overflow-clip">
        <OpportunityScoreBar score={row.opportunityScore} />
        <bdi className="truncate text-sm text-muted">{about.join(' · ')}</bdi>
        {!row.extendedDataLoaded && <Badge>{strings.summary}</Badge>}
      </div>
      <Button
        icon={<ListPlus size={14} aria-hidden />}
        onClick={() => addToWatchlist(store, symbol, strings)}
      >
        {strings.watchlist}
      </Button>
      {isScannerAlert(row) && (
        <Button
          icon={<BellOff size={14} aria-hidden />}
          onClick={() => dismissAlerts(store, [symbol])}
        >
          {strings.dismiss}
        </Button>
      )}
    </div>
  );
}
