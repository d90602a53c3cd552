import { PYTHON_MISSING } from '../../../shared/api';
import { AppError } from '../../../shared/errors';
import { UNSUPPORTED_SYMBOL } from '../../../shared/historical-bars';
import { canonicalSymbol } from '../../../shared/symbols';
import { createLogger } from '../../foundation/logger';
import { fetchTradingDay, type TradingDayBars } from '../bars/fetch-trading-day';
import type { Desk } from '../desk/desk';
import { currentTradingDate, isMarketAsleep } from '../market-day';
import { applySnapshot } from '../quotes/apply-snapshot';
import {
  applyRegularClose,
  fetchRegularCloseSummary,
  needsRegularCloseRefresh,
  previousCloseOf,
} from '../quotes/regular-close';
import { reconcileBars } from './correct-bars';

/** Longer than a failed answer is shared with others who ask for the same. */
const RETRY_MS = 15_000;
const UPDATE_MS = 60_000;

const logger = createLogger('WatchList');

/** The selected symbol doesn't wait until it is its row's turn. */
async function refreshPreviousClose(desk: Desk, symbol: string): Promise<void> {
  const item = desk.list.get().items.get(symbol);
  if (item && !needsRegularCloseRefresh(item)) return;
  const summary = await fetchRegularCloseSummary(symbol);
  if (!summary) return;
  if (item) applyRegularClose(desk, symbol, summary);
  else {
    desk.broker.set(({ previousCloses }) => ({
      previousCloses: {
        ...previousCloses,
        [canonicalSymbol(symbol)]: previousCloseOf(symbol, summary),
      },
    }));
  }
}

/**
 * Keeps the symbol's day on the chart: loads it, again after a failure and when the next day begins,
 * and corrects the newest bars each minute. Answers how to end that.
 */
export function keepDay(desk: Desk, symbol: string, barSize: string): () => void {
  const { chart } = desk;
  let isOver = false;
  let timer: ReturnType<typeof setTimeout>;
  /** Up to here the history has been read. */
  let readUntil = 0;

  function begin(date: string): void {
    const { shown } = chart.get();
    const isKnown = shown?.symbol === symbol && shown.barSize === barSize;
    chart.set({
      isLoading: true,
      date,
      isFrozen: isMarketAsleep(symbol),
      liveStatus: 'connecting',
      // After a lost connection the day stays in sight until it is there anew.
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
    chart.set({ bars, shown, problem: null, isLoading: false });
    applySnapshot(desk, symbol, day);
    const last = bars.at(-1);
    // Without a row, the position's card takes its price from here.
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
    // With a new day also the scale of its prices may be new.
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
      readUntil = now;
      await update();
    } catch (error) {
      if (isOver) return;
      const code = error instanceof AppError ? error.code : undefined;
      if (code === UNSUPPORTED_SYMBOL) {
        chart.set({ isLoading: false, problem: 'unsupported', liveStatus: 'idle' });
        return;
      }
      logger.error("Failed to load today's historical bars", error);
      // Live bars may fill the chart meanwhile.
      chart.set(({ shown }) => ({
        isLoading: false,
        problem: code === PYTHON_MISSING ? 'python-missing' : 'failed',
        liveStatus: 'error',
        shown: shown ?? { symbol, barSize, mode: '' },
      }));
      timer = setTimeout(() => void load(), RETRY_MS);
    }
  }

  async function update(): Promise<void> {
    if (chart.get().date !== currentTradingDate(symbol)) return load();
    if (!isMarketAsleep(symbol)) {
      const now = Date.now();
      try {
        await reconcileBars(desk, readUntil, () => isOver);
        readUntil = now;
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
