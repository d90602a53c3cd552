import { useEffect, useState } from 'react';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import type { StrategySeries, StrategySubscriptionPair } from '../types';
import { fetchBackgroundOhlc } from './background-bars';
import { readHistories, type HistoryRequest } from './read-histories';
import { repairSeries } from './repair-series';
import { changeSeries, keepSeries } from './strategy-series';

/**
 * Loads the history of each series that strategies and alerts read, also while the user is idle. Live bars
 * are appended to it.
 */
export function useStrategyBars({ strategies, list, connection, readInBackground }: Desk): void {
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
      readInBackground,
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
  }, [strategies, list, pairs, socket, isConnected, requests, readInBackground]);
}
