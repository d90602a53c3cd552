import { addDays } from '../../../../shared/calendar-dates';
import { etDateOf } from '../../../../shared/market-time';
import { replaceSlash } from '../../../../shared/symbols';
import { latestTradingDay } from '../../../../shared/trading-calendar';
import { createStore } from '../../../foundation/store';
import { defaultChartIndicators } from '../chart/indicator-definitions';
import type { ChartQuery, StudioControls, StudioState } from '../types';
import { clampStartToEnd, pickAllowedBarSize } from './date-range';
import { loadHistoricalBars, type BarsApi } from './historical-load';
import { createLiveFeed } from './live-feed';

export type Studio = ReturnType<typeof createStudio>;

/** Only one load or live start runs at a time. */
export function canRunChartAction(state: StudioState): boolean {
  if (state.loading || !state.symbol.trim()) return false;
  if (state.mode === 'historical') return Boolean(state.startDate && state.endDate);
  // A feed without trades can stay "connecting" indefinitely, so a different one may be started.
  const { liveStatus, liveConfig, symbol, barSize } = state;
  const isSameFeed = symbol.trim() === liveConfig?.symbol && barSize === liveConfig.barSize;
  return liveStatus !== 'connecting' || !isSameFeed;
}

/** State and actions of one chart page. Creating it loads nothing. */
export function createStudio(query: ChartQuery, api: BarsApi, now: () => number = Date.now) {
  const today = etDateOf(now())!;

  function controlsOf({ symbol, date, mode }: ChartQuery) {
    const day = clampStartToEnd(date || latestTradingDay(addDays(today, -1)), today);
    return { symbol, mode, startDate: day, endDate: day };
  }

  const store = createStore<StudioState>({
    ...controlsOf(query),
    today,
    barSize: '15 mins',
    rthOnly: true,
    chartType: 'line',
    indicators: defaultChartIndicators,
    liveDuration: '30 M',
    secondsWindowStart: '16:00:00',
    secondsWindowEnd: '16:10:00',
    exportPanelOpen: false,
    exportStartTime: null,
    exportEndTime: null,
    bars: [],
    loadedInfo: null,
    loading: false,
    error: null,
    coverageNotice: null,
    liveConfig: null,
    liveStatus: 'idle',
    lastLiveUpdate: null,
  });
  const feed = createLiveFeed(store, api, now);

  /**
   * Adjusts the bar size to the date range, and starts or stops the live feed to match the mode.
   */
  function setControls(change: Partial<StudioControls>): void {
    const before = store.get();
    const next = { ...before, ...change };
    store.set({ ...change, barSize: pickAllowedBarSize(next, next.barSize) });
    if (next.mode === before.mode) return;
    store.set({ error: null });
    if (next.mode === 'realtime') feed.resumeLiveFeed();
    else feed.stopLiveFeed();
  }

  async function runChartAction(): Promise<void> {
    const state = store.get();
    if (!canRunChartAction(state)) return;
    const symbol = replaceSlash(state.symbol.trim().toUpperCase());
    if (state.mode === 'realtime') return feed.startLiveFeed({ symbol, barSize: state.barSize });
    // Resuming the previous feed would mix its bars with the loaded ones.
    feed.endLiveFeed();
    return loadHistoricalBars(store, api, { ...state, symbol }, now());
  }

  return {
    store,
    api,
    connect: feed.connect,
    setControls,
    applyQuery: (changed: ChartQuery) => setControls(controlsOf(changed)),
    runChartAction,
  };
}
