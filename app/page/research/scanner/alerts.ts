import { useEffect, useState } from 'react';
import type { ScannerRow } from '../../../shared/scanner';
import { readList } from '../../../shared/value-readers';
import { createApiSocket } from '../../foundation/api';
import { listen } from '../../foundation/live';
import { readStored, useStore, writeStored } from '../../foundation/store';
import type { ScannerStore } from './scanner-store';

const dismissedKey = 'stock_scanner_dismissed_alerts';

export const loadDismissedSymbols = (): string[] =>
  readList(readStored(dismissedKey)).filter((symbol) => typeof symbol === 'string');

/** Dismissals are permanent: these symbols are excluded from alerts in later visits too. */
export function dismissAlerts(store: ScannerStore, symbols: string[]): void {
  store.set(({ alerts, dismissedSymbols }) => ({
    alerts: alerts.filter(({ symbol }) => !symbols.includes(symbol)),
    dismissedSymbols: [...new Set([...dismissedSymbols, ...symbols])],
  }));
  writeStored(dismissedKey, store.get().dismissedSymbols);
}

/** Updates a known symbol in place, and appends a new one. */
function mergeAlerts(known: ScannerRow[], fresh: ScannerRow[]): ScannerRow[] {
  return [...new Map([...known, ...fresh].map((row) => [row.symbol, row])).values()];
}

/** Subscribes to the server's alerts while the page is mounted, and plays a sound for new ones. */
export function useScannerAlerts(store: ScannerStore): void {
  const dismissedSymbols = useStore(store, (state) => state.dismissedSymbols);
  const isSoundOn = useStore(store, (state) => state.isSoundOn);
  const [sound] = useState(() => new Audio('/alert-sound.mp3'));

  useEffect(() => {
    const isWanted = ({ symbol }: ScannerRow) => !dismissedSymbols.includes(symbol);
    const socket = createApiSocket();
    listen(socket, {
      connect: () => socket.emit('subscribe-scanner-alerts'),
      'scanner-alerts-snapshot': (rows) => store.set({ alerts: rows.filter(isWanted) }),
      'scanner-new-alerts': (rows) => {
        const fresh = rows.filter(isWanted);
        if (fresh.length === 0) return;
        store.set(({ alerts }) => ({ alerts: mergeAlerts(alerts, fresh) }));
        // Browsers block playback before the user's first click.
        if (isSoundOn) sound.play().catch(() => {});
      },
    });
    return () => void socket.disconnect();
  }, [store, dismissedSymbols, isSoundOn, sound]);
}
