/*
 * Turns the address's query into a studio and shows it full screen. `ChartPage` fills in defaults,
 * and `FullScreenChart` keeps one studio, which it connects to a socket before applying the query.
 */
import { useEffect, useState } from 'react';
import { useSearchParams } from 'react-router';
import { createApiSocket, tradingApi } from '../../foundation/api';
import { readSelectedSymbol } from '../../watchlist';
import { DEFAULT_SYMBOL } from './config';
import { createStudio } from './state/studio';
import type { ChartQuery } from './types';
import { FullScreenChartShell } from './view/full-screen-chart-shell';

function FullScreenChart({ symbol, date, mode }: ChartQuery) {
  // The initializer runs only on the first render; later queries reach the same studio through
  // `applyQuery`.
  const [studio] = useState(() => createStudio({ symbol, date, mode }, tradingApi));
  useEffect(() => studio.connect(createApiSocket()), [studio]);
  useEffect(() => studio.applyQuery({ symbol, date, mode }), [studio, symbol, date, mode]);
  return <FullScreenChartShell studio={studio} />;
}

/** The screen at `/chart?symbol=&date=&mode=`. The symbol defaults to the watchlist's. */
export function ChartPage() {
  // An empty symbol also falls through to the next default, and a mode other than `realtime` means
  // historical.
  const [query] = useSearchParams();
  return (
    <FullScreenChart
      symbol={query.get('symbol') || readSelectedSymbol() || DEFAULT_SYMBOL}
      date={query.get('date') ?? ''}
      mode={query.get('mode') === 'realtime' ? 'realtime' : 'historical'}
    />
  );
}
