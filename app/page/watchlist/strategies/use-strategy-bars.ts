import { useEffect, useState } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { useStore } from '../../foundation/store';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { liveBarLimit } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import type { StrategySeries, StrategySubscriptionPair } from '../types';
import { fetchBackgroundOhlc } from './background-bars';
import { readHistories, type HistoryRequest } from './read-histories';
import { repairSeries } from './repair-series';
import { changeSeries, keepSeries } from './strategy-series';

const noBars: MarketBar[] = [];

/**
 * Keeps the selected symbol's one-minute bars: the chart's own, or loaded ones while it has none.
 */
function useSignalBars({ strategies, chart, list, connection }: Desk): void {
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const socket = useStore(connection, (state) => state.socket);
  const isConnected = useStore(connection, (state) => state.isConnected);
  const isShown = useStore(connection, (state) => state.isShown);
  const isChartLive = useStore(connection, isFeedLive);
  const hasChartMinutes = useStore(
    chart,
    ({ shown, barSize }) => (shown?.barSize ?? barSize) === '1 min',
  );
  // Empty while loading: bars from before a lost connection would pass for new ones.
  const chartBars = useStore(chart, ({ shown, bars, isLoading }) =>
    shown?.symbol === symbol && !isLoading ? bars : noBars,
  );
  const isFromChart = isChartLive && hasChartMinutes;

  useEffect(() => strategies.set({ signalBars: noBars }), [strategies, symbol, isConnected]);

  useEffect(() => {
    if (!isConnected || !isFromChart) return;
    strategies.set({ signalBars: chartBars.slice(-liveBarLimit('1 min')) });
  }, [strategies, isConnected, isFromChart, chartBars]);

  useEffect(() => {
    if (!symbol || !isConnected || !isShown || isFromChart) return;
    let isOver = false;
    const stop = readHistories({
      pairs: [{ symbol, barSize: '1 min' }],
      socket,
      requests: new Map(),
      async read() {
        const request = { barSize: '1 min', forceRefresh: true, priority: 'background' } as const;
        const previousClose = list.get().items.get(symbol)?.previousClose;
        return (await fetchTradingDay(symbol, request, previousClose)).bars;
      },
      getBars: () => (isOver ? undefined : strategies.get().signalBars),
      change(_pair, { bars }) {
        if (bars) strategies.set({ signalBars: bars });
      },
    });
    return () => {
      isOver = true;
      stop();
    };
  }, [strategies, list, symbol, socket, isConnected, isShown, isFromChart]);
}

/**
 * Loads the history of each series that strategies and alerts read. Live bars are appended to it.
 */
function useSeries({ strategies, list, connection }: Desk): void {
  const pairs = useStore(strategies, (state) => state.strategyPairs);
  const socket = useStore(connection, (state) => state.socket);
  const isConnected = useStore(connection, (state) => state.isConnected);
  const [requests] = useState(() => new Map<string, HistoryRequest>());

  useEffect(() => {
    const kept = isConnected ? pairs : [];
    strategies.set(({ strategyBars }) => ({ strategyBars: keepSeries(strategyBars, kept) }));
    const getSeries = ({ symbol, barSize }: StrategySubscriptionPair) =>
      strategies.get().strategyBars[symbol]?.[barSize];
    const change = (pair: StrategySubscriptionPair, changed: Partial<StrategySeries>) =>
      strategies.set(({ strategyBars }) => ({
        strategyBars: changeSeries(strategyBars, pair, changed),
      }));
    const stopReading = readHistories({
      pairs: kept,
      socket,
      requests,
      read({ symbol, barSize }, day, forceRefresh) {
        const previousClose = list.get().items.get(symbol)?.previousClose;
        return fetchBackgroundOhlc(symbol, day, barSize, previousClose, forceRefresh);
      },
      getBars: (pair) => getSeries(pair)?.bars,
      change,
    });
    const stopRepairing = repairSeries({
      pairs: kept,
      getSeries,
      setBars: (pair, bars) => change(pair, { bars }),
    });
    return () => {
      stopReading();
      stopRepairing();
    };
  }, [strategies, list, pairs, socket, isConnected, requests]);
}

/** Keeps the bars that strategies and alerts read up to date, also while the user is idle. */
export function useStrategyBars(desk: Desk): void {
  useSignalBars(desk);
  useSeries(desk);
}
