import { useEffect, useState } from 'react';
import { requestErrorMessage } from '../../foundation/api';
import { useMinuteClock } from '../../foundation/layout';
import { createLogger } from '../../foundation/logger';
import { sleep } from '../../foundation/sleep';
import { useStore } from '../../foundation/store';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { changeItem } from '../list/list-changes';
import { currentTradingDate } from '../market-day';
import { applySnapshot } from './apply-snapshot';
import {
  applyRegularClose,
  fetchRegularCloseSummary,
  needsRegularCloseRefresh,
} from './regular-close';

const logger = createLogger('WatchList');

const RETRY_MS = 120_000;

/** Returns false if it must be tried again. */
async function refreshRow(desk: Desk, symbol: string, loaded: Set<string>): Promise<boolean> {
  const item = desk.list.get().items.get(symbol);
  if (!item) return true;
  if (needsRegularCloseRefresh(item)) {
    const summary = await fetchRegularCloseSummary(symbol);
    if (summary) applyRegularClose(desk, symbol, summary);
  }

  const key = `${symbol} ${currentTradingDate(symbol)}`;
  // A symbol that was removed and added again has a new row, which may get no live price for days.
  if (loaded.has(key) && item.lastPrice !== null) return true;
  loaded.add(key);
  try {
    const request = {
      barSize: '15 mins',
      allowBarSizeFallback: true,
      priority: 'background',
    } as const;
    applySnapshot(desk, symbol, await fetchTradingDay(symbol, request));
    return true;
  } catch (error) {
    loaded.delete(key);
    const snapshotProblem = requestErrorMessage(error, 'No price could be loaded.');
    changeItem(desk.list, symbol, (row) => ({ ...row, snapshotProblem }));
    logger.error(`Failed to load background OHLC snapshot for ${symbol}:`, error);
    return false;
  }
}

/**
 * Loads the last closes and a first price for each row, one row after the other, when a row or the
 * trading day is new and whenever the feed resumes, and those that failed again. A quiet share's first
 * trade may be hours away.
 */
export function useBackgroundSnapshots(desk: Desk): void {
  const symbols = useStore(desk.list, (state) => state.symbols);
  const isLive = useStore(desk.connection, isFeedLive);
  /** That of shares, which begins with the premarket. */
  const day = currentTradingDate('', useMinuteClock().getTime());
  /** Symbols that were loaded, each with its trading day. */
  const [loaded] = useState(() => new Set<string>());

  useEffect(() => {
    let isOver = !isLive;
    void (async () => {
      for (let waiting = symbols; waiting.length > 0; await sleep(RETRY_MS)) {
        const failed: string[] = [];
        for (const symbol of waiting) {
          if (isOver) return;
          if (!(await refreshRow(desk, symbol, loaded))) failed.push(symbol);
        }
        waiting = failed;
      }
    })();
    return () => {
      isOver = true;
    };
  }, [desk, symbols, isLive, day, loaded]);
}
