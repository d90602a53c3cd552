import { useEffect, useState } from 'react';
import type { MarketBar } from '../../../../shared/market-bars';
import { etDateOf } from '../../../../shared/market-time';
import { latestTradingDay, sessionMinutes } from '../../../../shared/trading-calendar';
import { fetchScannerDetail, tradingApi } from '../../../foundation/api';
import { scannerIntradayBarSize } from '../config';
import { mergeScanDetail, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { ScanResult } from '../types';

/**
 * Loads the detail of a summary row, and reloads it when a scan replaces the row. A late reply is
 * merged into its own row.
 */
export function useScanDetail(store: ScannerStore, row: ScanResult) {
  const strings = useScannerStrings();
  const [failure, setFailure] = useState<{ row: ScanResult; message: string } | null>(null);

  useEffect(() => {
    if (row.extendedDataLoaded) return;
    let isCurrent = true;
    const fail = (message: string) => isCurrent && setFailure({ row, message });
    fetchScannerDetail(row.symbol).then(
      ({ success, data }) => {
        if (success && data?.symbol === row.symbol) mergeScanDetail(store, data);
        else fail(strings.detailUnavailable);
      },
      () => fail(strings.detailFailed),
    );
    return () => void (isCurrent = false);
  }, [store, row, strings]);

  const error = failure?.row === row ? failure.message : null;
  return { loading: !row.extendedDataLoaded && error === null, error };
}

interface IntradayBars {
  status: 'loading' | 'loaded' | 'failed';
  bars: MarketBar[];
}

/** The session before is the latest one until premarket trading begins. */
const NIGHT_MS = sessionMinutes.premarketOpen * 60_000;

/** Loads the latest session's bars once. The caller must remount for another symbol. */
export function useIntradayBars(symbol: string): IntradayBars {
  const [intraday, setIntraday] = useState<IntradayBars>({ status: 'loading', bars: [] });

  useEffect(() => {
    const request = { barSize: scannerIntradayBarSize, duration: '1 D', extendedHours: true };
    const date = latestTradingDay(etDateOf(Date.now() - NIGHT_MS)!);
    tradingApi.getTradingMonitorOhlc(symbol, date, request).then(
      ({ data }) => setIntraday({ status: 'loaded', bars: data ?? [] }),
      () => setIntraday({ status: 'failed', bars: [] }),
    );
  }, [symbol]);

  return intraday;
}
