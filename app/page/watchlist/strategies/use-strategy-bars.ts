import { useEffect, useMemo, useState } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { useStore } from '../../foundation/store';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { liveBarLimit } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import type { StrategySubscriptionPair } from '../types';
import { fetchBackgroundOhlc } from './background-bars';
import { readHistories } from './read-histories';
import { keepSeries } from './strategy-series';

const noBars: MarketBar[] = [];

/** The selected symbol's one-minute bars: the chart's own, and others while it has none. */
function useSignalBars({ strategies, chart, list, connection }: Desk): void {
  const symbol = useStore(list, (state) => state.selectedSymbol);
  const socket = useStore(connection, (state) => state.socket);
  const isConnected = useStore(connection, (state) => state.isConnected);
  const isChartLive = useStore(connection, isFeedLive);
  const hasChartMinutes = useStore(
    chart,
    ({ shown, barSize }) => (shown?.barSize ?? barSize) === '1 min',
  );
  // None while they load: those of before a lost connection would pass for news.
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
    if (!symbol || !isConnected || isFromChart) return;
    let isOver = false;
    const stop = readHistories({
      pairs: [{ symbol, barSize: '1 min' }],
      socket,
      days: new Map(),
      async read() {
        const request = { barSize: '1 min', forceRefresh: true, priority: 'background' } as const;
        return (await fetchTradingDay(symbol, request)).bars;
      },
      getBars: () => (isOver ? undefined : strategies.get().signalBars),
      setBars: (_pair, signalBars) => strategies.set({ signalBars }),
    });
    return () => {
      isOver = true;
      stop();
    };
  }, [strategies, symbol, socket, isConnected, isFromChart]);
}

/** Gives each pair the history of the day. Live bars go on from there. */
function useSeries(
  { strategies, connection }: Desk,
  name: 'strategyBars' | 'alertBars',
  pairs: readonly StrategySubscriptionPair[],
): void {
  const socket = useStore(connection, (state) => state.socket);
  const isConnected = useStore(connection, (state) => state.isConnected);
  const [days] = useState(() => new Map<string, string>());

  useEffect(() => {
    const kept = isConnected ? pairs : [];
    strategies.set((state) => ({ [name]: keepSeries(state[name], kept) }));
    return readHistories({
      pairs: kept,
      socket,
      days,
      read: ({ symbol, barSize }, day) => fetchBackgroundOhlc(symbol, day, barSize),
      getBars: ({ symbol, barSize }) => strategies.get()[name][symbol]?.[barSize],
      setBars: ({ symbol, barSize }, bars) =>
        strategies.set(({ [name]: series }) => ({
          [name]: { ...series, [symbol]: { ...series[symbol], [barSize]: bars } },
        })),
    });
  }, [strategies, name, pairs, socket, isConnected, days]);
}

/** Keeps the bars that strategies and alerts read, also while nobody looks. */
export function useStrategyBars(desk: Desk): void {
  const { strategies, list } = desk;
  const selectedSymbol = useStore(list, (state) => state.selectedSymbol);
  const strategyPairs = useStore(strategies, (state) => state.strategyPairs);
  const alertPairs = useStore(strategies, (state) => state.alertPairs);
  // The selected symbol's minutes are the signal bars.
  const ownPairs = useMemo(
    () =>
      strategyPairs.filter(
        ({ symbol, barSize }) => symbol !== selectedSymbol || barSize !== '1 min',
      ),
    [strategyPairs, selectedSymbol],
  );
  useSignalBars(desk);
  useSeries(desk, 'strategyBars', ownPairs);
  useSeries(desk, 'alertBars', alertPairs);
}
