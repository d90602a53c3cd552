/*
 * Checks which source the selected symbol's quote takes each value from: its watchlist row, the
 * broker's data or the chart's bars. A fresh desk with one SPY bar, closing at 7 with a volume of
 * 70, is set up before each test, and the cases then add or remove sources.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { AccountView } from '../../foundation/api';
import { applyAccount } from '../broker/account';
import { createDesk, type Desk } from '../desk/desk';
import { changeItem } from '../list/list-changes';
import { getSelectedQuote } from './selected-quote';

let desk: Desk;
beforeEach(() => {
  vi.stubGlobal('window', { innerWidth: 1440 });
  desk = createDesk();
  const bar = { date: '2026-01-05T15:00:00.000Z', open: 1, high: 1, low: 1, close: 7, volume: 70 };
  desk.chart.set({ shown: { symbol: 'SPY', barSize: '1 min', mode: 'live' }, bars: [bar] });
});

it('measures the change from the previous close, also after hours', () => {
  // The row's own change of 2 is deliberately at odds with its prices: the quote must give 104 -
  // 100 = 4. The volume comes from the bar, not from the row's 5.
  changeItem(desk.list, 'SPY', (item) => ({
    ...item,
    lastPrice: 104,
    previousClose: 100,
    change: 2,
    changePercent: 2,
    volume: 5,
    status: 'streaming',
  }));
  expect(getSelectedQuote(desk)).toMatchObject({
    lastPrice: 104,
    previousClose: 100,
    change: 4,
    changePercent: 4,
    volume: 70,
    status: 'streaming',
  });
});

it('falls back to the positions and the chart if the row has no values', () => {
  expect(getSelectedQuote(desk)).toMatchObject({ lastPrice: 7, previousClose: null, change: null });
  const positions = [{ symbol: 'SPY', marketPrice: 6, previousClose: 5 }];
  desk.broker.set({ account: { positions } as unknown as AccountView });
  // The position's price now outranks the chart's 7: 6 - 5 = 1, which is 20% of 5.
  expect(getSelectedQuote(desk)).toMatchObject({ lastPrice: 6, change: 1, changePercent: 20 });
  // The broker store's separate price maps outrank the figures in the position: 8 - 4 = 4.
  desk.broker.set({ marketPrices: { SPY: 8 }, previousCloses: { SPY: 4 } });
  expect(getSelectedQuote(desk)).toMatchObject({ lastPrice: 8, change: 4 });
});

it('keeps the change of a symbol that is neither held nor on the list', () => {
  desk.list.set({ items: new Map() });
  desk.broker.set({ previousCloses: { SPY: 4, QQQ: 4 } });
  // Applying an account without positions drops the previous close of QQQ but keeps that of SPY,
  // which the chart shows, so the change stays 7 - 4 = 3.
  applyAccount(desk, { positions: [] } as unknown as AccountView);
  expect(getSelectedQuote(desk)).toMatchObject({ lastPrice: 7, change: 3 });
  expect(desk.broker.get().previousCloses).toEqual({ SPY: 4 });
});

it.each(['error', 'idle'] as const)(
  'prefers the broker’s price of a position while the row’s stream is down or paused (%s)',
  (status) => {
    // The clock is 20 minutes past the row's last update. Without a position the old 200 still
    // counts; once the symbol is held, the broker's 150 replaces it.
    vi.useFakeTimers({ now: Date.parse('2026-01-05T15:20:00Z') });
    const lastUpdate = '2026-01-05T15:00:00.000Z';
    changeItem(desk.list, 'SPY', (item) => ({ ...item, lastPrice: 200, lastUpdate, status }));
    expect(getSelectedQuote(desk).lastPrice).toBe(200);
    const positions = [{ symbol: 'SPY', marketPrice: 150 }];
    desk.broker.set({ account: { positions } as unknown as AccountView });
    expect(getSelectedQuote(desk).lastPrice).toBe(150);
  },
);

it('is empty without a selection', () => {
  desk.list.set({ selectedSymbol: null });
  // The chart still holds its bar and an update time, yet neither may appear in the quote.
  desk.chart.set({ lastRealtimeUpdate: '2026-01-05T15:00:00.000Z', liveStatus: 'idle' });
  expect(getSelectedQuote(desk)).toEqual({
    lastPrice: null,
    previousClose: null,
    change: null,
    changePercent: null,
    volume: null,
    lastUpdate: null,
    status: 'idle',
    provider: null,
    dataMode: null,
    dataDelay: null,
  });
});
