/*
 * Renders the store's current alerts as a row of chips, each of which opens its symbol or
 * dismisses its alert. The strip holds no state of its own: clicks go to the store, and the
 * changed store renders it again. The sound switch and the clear button sit at the end of the same
 * row, so they are on screen only while there is an alert.
 */
import { Bell, BellOff, X } from 'lucide-react';
import { formatSignedPercent } from '../../../foundation/format';
import { useStore } from '../../../foundation/store';
import { Button, classNames, IconButton } from '../../../foundation/ui';
import { dismissAlerts } from '../alerts';
import { AlertLevelDot } from '../badges';
import { openSymbol, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';

/**
 * Limits the chips only. Clearing passes on the symbols of all alerts, including those beyond the
 * eighth.
 */
const MAX_SHOWN_ALERTS = 8;

/**
 * Chips are keyed and dismissed by symbol, so the alert list must hold a symbol at most once.
 */
export function AlertsStrip({ store }: { store: ScannerStore }) {
  const strings = useScannerStrings();
  const { alerts, isSoundOn } = useStore(store);
  // The return comes after the hooks, because React needs the same hooks to run on every render.
  if (alerts.length === 0) return null;
  return (
    <div role="group" aria-label={strings.alerts} className="flex flex-wrap items-center gap-2">
      {alerts.slice(0, MAX_SHOWN_ALERTS).map(({ symbol, alertLevel, changePercent }) => (
        <span
          key={symbol}
          className={classNames(
            'flex items-center rounded-xs border border-current/25 bg-current/8 text-sm',
            alertLevel === 'CRITICAL' ? 'text-loss' : 'text-warn',
          )}
        >
          <button
            type="button"
            className="flex h-6 items-center gap-2 ps-2.5 pe-1"
            onClick={() => openSymbol(store, symbol)}
          >
            <AlertLevelDot level={alertLevel} />
            <span className="figure font-semibold">{symbol}</span>
            <span className="figure">{formatSignedPercent(changePercent, 1)}</span>
          </button>
          <IconButton
            size="small"
            label={`${strings.dismiss} ${symbol}`}
            onClick={() => dismissAlerts(store, [symbol])}
          >
            <X size={12} />
          </IconButton>
        </span>
      ))}
      <IconButton
        size="small"
        label={strings.alertSound}
        aria-pressed={isSoundOn}
        onClick={() => store.set({ isSoundOn: !isSoundOn })}
      >
        {isSoundOn ? <Bell size={14} /> : <BellOff size={14} />}
      </IconButton>
      <Button
        size="small"
        tone="quiet"
        onClick={() =>
          dismissAlerts(
            store,
            alerts.map(({ symbol }) => symbol),
          )
        }
      >
        {strings.clear}
      </Button>
    </div>
  );
}
