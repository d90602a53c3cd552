import { canonicalSymbol } from '../../../shared/symbols';
import { createLogger } from '../../foundation/logger';
import type { Store } from '../../foundation/store';
import { correctBars } from '../bars/correct-bars';
import { fetchNewestBars } from '../bars/fetch-newest-bars';
import { fetchTradingDay, type TradingDayBars } from '../bars/fetch-trading-day';
import type { Desk } from '../desk/desk';
import type { DayState } from '../desk/states';
import { currentTradingDate, isMarketClosed } from '../market-day';
import { applySnapshot } from '../quotes/apply-snapshot';
import {
  applyRegularClose,
  fetchRegularCloseSummary,
  needsRegularCloseRefresh,
  previousCloseOf,
} from '../quotes/regular-close';
import { chartProblemOf } from './chart-problem';

/** Longer than a failed reply is cached for other callers. */
const RETRY_MS = 15_000;
const UPDATE_MS = 60_000;

const logger = createLogger('WatchList');

/** Loads the previous close at once, without waiting for the row's turn in the background. */
async function refreshPreviousClose(desk: Desk, symbol: string): Promise<void> {
  const item = desk.list.get().items.get(symbol);
  if (item && !needsRegularCloseRefresh(item)) return;
  const summary = await fetchRegularCloseSummary(symbol);
  if (!summary) return;
  const previousClose = previousCloseOf(symbol, summary);
  if (item) applyRegularClose(desk, symbol, summary);
  else if (previousClose !== null) {
    desk.broker.set(({ previousCloses }) => ({
      previousCloses: {
        ...previousCloses,
        [canonicalSymbol(symbol)]: previousClose,
      },
    }));
  }
}

/**
 * Keeps a symbol's day: loads it, reloads it after a failure and when the next day
 * begins, and corrects the newest bars every minute. Returns the stop function.
 */
export function keepDay(
  desk: Desk,
  kept: Store<DayState>,
  { symbol, barSize }: { symbol: string; barSize: string },
): () => void {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout>;
  /** The time up to which the history was loaded, in ms since 1970. */
  let loadedUntil = 0;

  function begin(date: string): void {
    const { shown } = kept.get();
    const isKnown = shown?.symbol === symbol && shown.barSize === barSize;
    kept.set({
      isLoading: true,
      date,
      isFrozen: isMarketClosed(symbol),
      liveStatus: 'connecting',
      // After a lost connection, the old bars stay visible until the day has been reloaded.
      ...(!isKnown && {
        bars: [],
        shown: null,
        problem: null,
        provider: null,
        lastRealtimeUpdate: null,
      }),
    });
  }

  function show(day: TradingDayBars): void {
    const { bars, reply } = day;
    const shown = { symbol, barSize: reply.barSize, mode: reply.mode };
    kept.set({ bars, shown, problem: null, isLoading: false });
    applySnapshot(desk, symbol, day);
    const last = bars.at(-1);
    // A position without a row in the watchlist gets its price from here.
    if (last && !desk.list.get().items.has(symbol)) {
      desk.broker.set(({ marketPrices }) => ({
        marketPrices: { ...marketPrices, [canonicalSymbol(symbol)]: last.close },
      }));
    }
  }

  async function load(): Promise<void> {
    const now = Date.now();
    const date = currentTradingDate(symbol);
    begin(date);
    // The new day's prices may be on another scale, as after a split.
    void refreshPreviousClose(desk, symbol);
    logger.info(`Fetching historical bars for ${symbol} (${date})`);
    try {
      const request = { barSize, forceRefresh: true, allowBarSizeFallback: true } as const;
      const previousClose = desk.list.get().items.get(symbol)?.previousClose;
      const day = await fetchTradingDay(
        symbol,
        { ...request, priority: 'interactive' },
        previousClose,
      );
      if (isOver) return;
      show(day);
      loadedUntil = now;
      await update();
    } catch (error) {
      if (isOver) return;
      const problem = chartProblemOf(error);
      if (problem === 'unsupported') {
        kept.set({ isLoading: false, problem, liveStatus: 'idle' });
        return;
      }
      logger.error("Failed to load today's historical bars", error);
      // Live bars may fill the chart meanwhile.
      kept.set(({ shown }) => ({
        isLoading: false,
        problem,
        liveStatus: 'error',
        shown: shown ?? { symbol, barSize, mode: '' },
      }));
      timer = setTimeout(() => void load(), RETRY_MS);
    }
  }

  async function update(): Promise<void> {
    if (kept.get().date !== currentTradingDate(symbol)) return load();
    const { shown } = kept.get();
    if (shown && !isMarketClosed(symbol)) {
      const now = Date.now();
      try {
        const fetched = await fetchNewestBars(symbol, shown.barSize, loadedUntil);
        if (isOver) return;
        kept.set(({ bars }) => ({ bars: correctBars(bars, fetched) }));
        loadedUntil = now;
      } catch (error) {
        logger.warn(`Failed to reconcile historical volume for ${symbol}:`, error);
      }
    }
    if (!isOver) timer = setTimeout(() => void update(), UPDATE_MS);
  }

  void load();
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}
