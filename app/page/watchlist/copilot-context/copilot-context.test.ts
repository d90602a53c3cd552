/*
 * Builds the context from desks filled by hand and checks it against figures worked out
 * beforehand. The clock is fixed, because the session, the day's results and the age of the news
 * depend on it. The first test covers selection and limits, the second agreement with the screen
 * in and out of trading hours, and the third the age limit for news. Each starts from a new desk
 * whose watchlist comes from a stubbed storage.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { BrokerOrder } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import type { RealtimeNewsFeedItem } from '../../../shared/realtime-news';
import { normalizePositionsResponse } from '../../foundation/api';
import { makeMatch } from '../../strategy-engine/fixtures/make-match';
import { createDesk, type Desk } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import { buildCopilotContext } from './build-copilot-context';

/**
 * A Monday, 14:00 in New York, during the regular session.
 */
const now = Date.parse('2026-03-02T19:00:00.000Z');
/**
 * Negative minutes lie before `now`.
 */
const timeAt = (minutes: number) => new Date(now + minutes * 60_000).toISOString();

/**
 * More bars than either limit, 120 recent and 160 visible, so both cuts show. Closes run from 100
 * to 299, and the last bar is one minute old.
 */
const bars = Array.from({ length: 200 }, (_, index): MarketBar => {
  const close = 100 + index;
  return { date: timeAt(index - 200), open: close, high: close, low: close, close, volume: 1 };
});

let desk: Desk;
beforeEach(() => {
  vi.useFakeTimers({ now });
  // Has to precede `createDesk`, so that the desk starts with these two symbols, SPY selected.
  vi.stubGlobal('localStorage', { getItem: () => '["SPY","AAPL"]', setItem: () => undefined });
  desk = createDesk();
  return () => void vi.useRealTimers();
});

it('describes the selected symbol with its newest bars and signals', () => {
  const signal = { timeStr: '14:00:00', side: 'LONG', type: 'STRATEGY_SIGNAL' } as const;
  // Number 3 has another symbol and number 4 another source, so both must be missing from the
  // result. Of the 18 left, the first 12 end at number 13.
  const signals = Array.from({ length: 20 }, (_, index) => ({
    ...signal,
    id: `${index}`,
    timestamp: index,
    symbol: index === 3 ? 'AAPL' : 'SPY',
    source: index === 4 ? 'COPILOT_ALERT' : 'CLIENT_STRATEGY',
  }));
  const series = { bars, history: 'loaded', error: null } as const;
  // The chart has no bars in this test, so the minute bars have to come from the strategies' bars.
  const strategyBars = { SPY: { '1 min': series } };
  desk.strategies.set({ strategyBars, signals, runs: [makeMatch()] });
  const order = { orderId: 1, symbol: 'SPY', totalQuantity: 5, lmtPrice: 9, auxPrice: null };
  desk.broker.set({
    activeOrders: [order, { ...order, orderId: 2, symbol: 'AAPL' }] as BrokerOrder[],
    account: normalizePositionsResponse({
      success: true,
      netLiquidation: 5,
      positions: [{ symbol: 'SPY', position: 3 }],
    } as never),
    accountError: { text: 'Late' },
  });

  // Differs from the one-minute bars on purpose, to show that the two sizes are reported
  // separately.
  desk.chart.set({ barSize: '5 mins' });
  const context = buildCopilotContext(desk);
  expect(context.chart).toMatchObject({ barSize: '5 mins', recentBarSize: '1 min' });
  expect(context.chart.recentBars.map(({ close }) => close)).toEqual(
    bars.slice(-120).map(({ close }) => close),
  );
  // No chart has reported visible bars, so the last 80 of the 120 recent ones stand in.
  expect(context.chart.visibleBars).toHaveLength(80);
  expect(context).toMatchObject({
    selectedSymbol: 'SPY',
    chart: { latestBar: { close: 299 }, aiDirectionContext: { indicators: {} } },
    watchlist: [{ symbol: 'AAPL' }, { symbol: 'SPY' }],
    portfolio: { netLiquidation: 5, error: 'Late' },
    positions: [{ symbol: 'SPY', quantity: 3, selected: true }],
    orders: {
      selectedSymbol: [{ orderId: 1, quantity: 5, limitPrice: 9, stopPrice: null }],
      active: [{ orderId: 1 }, { orderId: 2 }],
    },
    strategy: { activeRuns: [{ strategyId: 's1', symbol: 'AAPL', matched: true, signal: 'long' }] },
  });
  const timestamps = context.strategy.selectedSignals.map(({ timestamp }) => timestamp);
  expect(timestamps).toEqual([0, 1, 2, 5, 6, 7, 8, 9, 10, 11, 12, 13]);

  // With 200 visible bars, the limit of 160 applies. They remain without a selected symbol, while
  // the recent bars, which depend on it, are gone.
  desk.chart.set({ visibleBars: bars });
  desk.list.set({ selectedSymbol: null });
  desk.broker.set({ account: null });
  const unselected = buildCopilotContext(desk);
  expect(unselected.chart.visibleBars).toEqual(bars.slice(-160));
  expect(unselected).toMatchObject({
    selectedSymbol: null,
    chart: { latestBar: null, recentBars: [], aiDirectionContext: null },
    orders: { selectedSymbol: [] },
    portfolio: { error: 'Late' },
    positions: [],
  });
});

it('repeats the figures on the screen, at any hour', () => {
  // After the close, `lastPrice` is the extended price and `regularSessionPrice` the close. The
  // row must show 193.41 with -1.41 from the day before, and beside it 193.37 with -0.04 from the
  // close.
  const known = {
    lastPrice: 193.37,
    previousClose: 194.82,
    change: -1.45,
    changePercent: -0.744,
    volume: 4785,
    regularSessionPrice: 193.41,
    regularSessionPreviousClose: 194.82,
    regularSessionChange: 193.41 - 194.82,
    regularSessionChangePercent: -0.7237,
    regularSessionDate: '2026-03-02',
    marketHours: 'post',
  };
  // The stored previous close doesn't fit the change. The context must give the price the change
  // is measured from: 118,819.55 + 4,806.48 = 123,626.03.
  const pair = { lastPrice: 118_819.55, previousClose: 123_650.1, change: -4806.48 };
  // SPY has two volumes, and only `dayVolume` may be reported, as 900 isn't the day's.
  const items = [
    createWatchlistItem('NVDA', known),
    createWatchlistItem('BTC-USD', { ...pair, changePercent: -3.888 }),
    createWatchlistItem('SPY', { lastPrice: 690, volume: 900, dayVolume: 72_000_000 }),
  ];
  desk.list.set({
    items: new Map(items.map((item) => [item.symbol, item])),
    selectedSymbol: 'NVDA',
  });
  // The chart shows NVDA, so its volume is the sum of the 200 bars of volume 1, not the 4,785 of
  // the quote.
  desk.chart.set({ shown: { symbol: 'NVDA', barSize: '1 min', mode: 'live' }, bars });
  // Two fills of one order must become one row of 10 shares with the time of the later fill,
  // 10:00:05 in New York.
  const fill = { orderId: 1, symbol: 'NVDA', action: 'BUY', price: 190, commission: 1 } as const;
  // The broker's 30 belongs to its price of 193. At the live 193.37, ten shares add 3.70, which
  // makes 33.70. The position gives the same from its purchase at 190, whereas counting from the
  // previous close would give a loss.
  desk.broker.set({
    account: normalizePositionsResponse({
      success: true,
      dailyPnL: 30,
      positions: [{ symbol: 'NVDA', position: 10, averageCost: 190, marketPrice: 193 }],
    } as never),
    trades: {
      executions: [
        { ...fill, quantity: 4, execTime: '2026-03-02T15:00:00Z', realizedPnL: null },
        { ...fill, quantity: 6, execTime: '2026-03-02T15:00:05Z', realizedPnL: null },
      ],
    } as never,
  });

  // 17:30 in New York, after the close.
  vi.setSystemTime('2026-03-02T22:30:00Z');
  expect(buildCopilotContext(desk)).toMatchObject({
    marketSession: {
      phase: 'afterHours',
      nowEt: '2026-03-02 17:30:00 ET',
      minutesUntilClose: null,
    },
    watchlist: [
      { symbol: 'BTC-USD', previousClose: 123_626.03, extendedHours: null, volume: null },
      {
        symbol: 'NVDA',
        lastPrice: 193.41,
        previousClose: 194.82,
        change: -1.41,
        extendedHours: { price: 193.37, change: -0.04 },
        volume: 200,
      },
      { symbol: 'SPY', volume: 72_000_000 },
    ],
    // The broker's report is older than the live price.
    portfolio: { dailyPnL: 33.7 },
    // Bought today, so its result counts from the purchase.
    positions: [{ marketPrice: 193.37, dailyPnL: 33.7 }],
    tradesToday: [
      { timeEt: '10:00:05', symbol: 'NVDA', action: 'BUY', quantity: 10, avgPrice: 190 },
    ],
  });

  // A Sunday.
  vi.setSystemTime('2026-03-01T17:19:00Z');
  const { marketSession, chart } = buildCopilotContext(desk);
  expect(marketSession).toMatchObject({ phase: 'closed', minutesUntilClose: null });
  expect(chart.aiDirectionContext?.sessionContext).not.toHaveProperty('phase');
});

it('includes only news of the last day, and a brief only with them', () => {
  const item = (publishedAtUtc: string | null, ingestedAtUtc: string | null = null) =>
    ({ itemUid: `${publishedAtUtc}`, publishedAtUtc, ingestedAtUtc }) as RealtimeNewsFeedItem;
  // One to ten minutes old, newest first; the limit of eight leaves out the last two.
  const fresh = Array.from({ length: 10 }, (_, index) => item(timeAt(-index - 1)));
  // Too old, without a time, and too old by its time of ingestion, which counts because the
  // publication time is missing.
  const old = [item(timeAt(-25 * 60)), item(null), item(null, timeAt(-26 * 60))];
  const brief = {} as never;
  desk.news.set({ items: [...fresh, ...old], brief });
  const { news } = buildCopilotContext(desk);
  expect(news).toMatchObject({ omittedStaleItemCount: 3, latestItemAt: timeAt(-1), brief });
  expect(news.items.map(({ id }) => id)).toEqual(fresh.slice(0, 8).map(({ itemUid }) => itemUid));

  // The latest time is taken from stale items too, so it still tells how old the news is.
  desk.news.set({ items: old });
  expect(buildCopilotContext(desk).news).toMatchObject({
    omittedStaleItemCount: 3,
    latestItemAt: timeAt(-25 * 60),
    brief: null,
    items: [],
  });
});
