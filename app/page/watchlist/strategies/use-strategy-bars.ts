import { useEffect, useMemo, useState } from 'react';
import type { MarketBar } from '../../../shared/market-bars';
import { createLogger } from '../../foundation/logger';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { liveBarLimit } from '../bars/live-bars';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { useStore } from '../desk/store';
import { currentTradingDate } from '../market-day';
import type { StrategySubscriptionPair } from '../types';
import { fetchBackgroundOhlc } from './background-bars';
import { joinHistory, keepSeries } from './strategy-series';

/** How soon a failed history is asked for again, and the history of a new day. */
const CHECK_MS = 60_000;

const logger = createLogger('WatchList');
const noBars: MarketBar[] = [];

/** The selected symbol's one-minute bars: the chart's own, and others while it has none. */
function useSignalBars({ strategies, chart, list, connection }: Desk): void {
  const symbol = useStore(list, (state) => state.selectedSymbol);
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
    const request = { barSize: '1 min', forceRefresh: true, priority: 'background' } as const;
    fetchTradingDay(symbol, request).then(
      ({ bars }) => {
        if (isOver) return;
        strategies.set(({ signalBars }) => ({
          signalBars: joinHistory(bars, signalBars, '1 min'),
        }));
      },
      (error: unknown) => logger.error(`Failed to load signal bars for ${symbol}:`, error),
    );
    return () => {
      isOver = true;
    };
  }, [strategies, symbol, isConnected, isFromChart]);
}

/** Gives each pair the history of the day. Live bars go on from there. */
function useSeries(
  { strategies, connection }: Desk,
  name: 'strategyBars' | 'alertBars',
  pairs: readonly StrategySubscriptionPair[],
): void {
  const isConnected = useStore(connection, (state) => state.isConnected);
  /** The day whose history each pair has, or waits for. */
  const [days] = useState(() => new Map<string, string>());

  useEffect(() => {
    const kept = isConnected ? pairs : [];
    const keyOf = ({ symbol, barSize }: StrategySubscriptionPair) => `${symbol} ${barSize}`;
    const keys = new Set(kept.map(keyOf));
    for (const key of days.keys()) if (!keys.has(key)) days.delete(key);
    strategies.set((state) => ({ [name]: keepSeries(state[name], kept) }));

    async function load(pair: StrategySubscriptionPair): Promise<void> {
      const { symbol, barSize } = pair;
      const day = currentTradingDate(symbol);
      if (days.get(keyOf(pair)) === day) return;
      days.set(keyOf(pair), day);
      try {
        const history = await fetchBackgroundOhlc(symbol, day, barSize);
        strategies.set(({ [name]: series }) => {
          const live = series[symbol]?.[barSize];
          if (!live) return {};
          const bars = joinHistory(history, live, barSize);
          return { [name]: { ...series, [symbol]: { ...series[symbol], [barSize]: bars } } };
        });
      } catch (error) {
        days.delete(keyOf(pair));
        logger.error(`Failed to load strategy ${barSize} bars for ${symbol}:`, error);
      }
    }
    const loadMissing = () => kept.forEach((pair) => void load(pair));
    loadMissing();
    const timer = setInterval(loadMissing, CHECK_MS);
    return () => clearInterval(timer);
  }, [strategies, name, pairs, isConnected, days]);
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
