import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { tradingApi } from '../../foundation/api';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { createDesk } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import { changeItem } from '../list/list-changes';
import { applySnapshot } from './apply-snapshot';
import {
  applyRegularClose,
  fetchRegularCloseSummary,
  needsRegularCloseRefresh,
} from './regular-close';

const getBars = vi.spyOn(tradingApi, 'getTradingMonitorOhlc');

/** Mocks the server's bars by day, given their closes. */
function mockBars(days: Record<string, number[]>): void {
  getBars.mockReset();
  getBars.mockImplementation(async (_symbol, date) => {
    const data = (days[date] ?? []).map((close, minute) => ({
      date: new Date(Date.parse(`${date}T15:00:00Z`) + minute * 60_000).toISOString(),
      open: close,
      high: close,
      low: close,
      close,
      volume: 1,
    }));
    return { success: true, data } as never;
  });
}

const requestedDays = () => getBars.mock.calls.map(([, date]) => date);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('keeps the previous close of a symbol that was halted the day before', () => {
  vi.setSystemTime('2026-01-06T22:00:00Z');
  vi.stubGlobal('window', { innerWidth: 1440 });
  const desk = createDesk();
  const items = new Map([
    ['AMD', createWatchlistItem('AMD', { lastPrice: 30, previousClose: 100 })],
  ]);
  desk.list.set({ items });
  const unknown = { priorClose: null, change: null, changePercent: null };
  applyRegularClose(desk, 'AMD', { close: 30, date: '2026-01-06', ...unknown });
  expect(desk.list.get().items.get('AMD')?.previousClose).toBe(100);
});

describe('fetchRegularCloseSummary', () => {
  test.each([
    ['Monday 15:59, across a holiday', '2026-01-05T20:59:00Z', '2026-01-02', '2025-12-31'],
    ['Monday 16:00', '2026-01-05T21:00:00Z', '2026-01-05', '2026-01-02'],
  ])('returns the last two closes on %s', async (_time, now, date, priorDate) => {
    vi.setSystemTime(now);
    mockBars({ [date]: [100, 102], [priorDate]: [100] });
    expect(await fetchRegularCloseSummary('spy')).toEqual({
      close: 102,
      date,
      priorClose: 100,
      change: 2,
      changePercent: 2,
    });
    expect(requestedDays()).toEqual([date, priorDate]);
  });

  it('caches the summary for a minute, and requests none for crypto pairs', async () => {
    vi.setSystemTime('2026-01-06T15:00:00Z');
    mockBars({ '2026-01-05': [10] });
    await Promise.all([fetchRegularCloseSummary('AMD'), fetchRegularCloseSummary(' amd ')]);
    expect(await fetchRegularCloseSummary('AMD')).toMatchObject({ close: 10, change: null });
    expect(getBars).toHaveBeenCalledTimes(2);
    vi.advanceTimersByTime(61_000);
    await fetchRegularCloseSummary('AMD');
    expect(getBars).toHaveBeenCalledTimes(4);
    expect(await fetchRegularCloseSummary('BTC-USD')).toBeNull();
    expect(getBars).toHaveBeenCalledTimes(4);
  });

  it('returns null and logs the error when the request fails', async () => {
    const error = vi.spyOn(console, 'error').mockReturnValue();
    getBars.mockReset();
    getBars.mockRejectedValue(new Error('No provider'));
    expect(await fetchRegularCloseSummary('IBM')).toBeNull();
    expect(error).toHaveBeenCalledOnce();
    error.mockRestore();
  });
});

const summary = {
  previousCloseDate: '2026-01-05',
  regularSessionPrice: 101,
  regularSessionPreviousClose: 100,
  regularSessionChange: 1,
  regularSessionChangePercent: 1,
  regularSessionDate: '2026-01-02',
};

test.each([
  ['complete', 'SPY', {}, false],
  ['rounded', 'SPY', { regularSessionChange: 1.004 }, false],
  ['of an older session', 'SPY', { regularSessionDate: '2026-01-01' }, true],
  ['unconfirmed since yesterday', 'SPY', { previousCloseDate: '2026-01-02' }, true],
  ['incomplete', 'SPY', { regularSessionChange: null }, true],
  ['without a previous close', 'SPY', { regularSessionPreviousClose: 0 }, true],
  ['wrong by a cent', 'SPY', { regularSessionChange: 1.006 }, true],
  ['wrong in percent', 'SPY', { regularSessionChangePercent: 1.02 }, true],
  ['of a crypto pair', 'BTC-USD', { regularSessionDate: null }, false],
])('needsRegularCloseRefresh for a summary that is %s', (_case, symbol, fields, isDue) => {
  vi.setSystemTime('2026-01-05T15:00:00Z');
  const item = createWatchlistItem(symbol, { ...summary, ...fields });
  expect(needsRegularCloseRefresh(item)).toBe(isDue);
});

test.each([
  ['that of the last session before the open', '2026-01-06T13:00:00Z', 102],
  ['that of the day before in the evening, as in quotes', '2026-01-06T01:00:00Z', 100],
])('the previous close is %s', (_case, now, previousClose) => {
  vi.setSystemTime(now);
  vi.stubGlobal('window', { innerWidth: 1440 });
  const desk = createDesk();
  const change = { priorClose: 100, change: 2, changePercent: 2 };
  applyRegularClose(desk, 'SPY', { close: 102, date: '2026-01-05', ...change });
  expect(desk.list.get().items.get('SPY')).toMatchObject({
    previousClose,
    regularSessionPrice: 102,
    regularSessionPreviousClose: 100,
  });
});

test.each([
  ['follows a split overnight', '2026-01-05', 50, { lastPrice: 51.5, change: 1.5 }],
  ['stays without one', '2026-01-05', 98, { lastPrice: 103, change: 3 }],
  ['is the last close after days away', '2026-01-02', 50, { lastPrice: 51, change: 1 }],
])('the price of a share that hasn’t traded today %s', (_case, day, priorClose, expected) => {
  vi.setSystemTime('2026-01-06T14:25:00Z');
  vi.stubGlobal('window', { innerWidth: 1440 });
  const desk = createDesk();
  changeItem(desk.list, 'SPY', (item) => ({
    ...item,
    lastPrice: 103,
    change: 3,
    lastUpdate: `${day}T22:00:00Z`,
    previousClose: 100,
    previousCloseDate: day,
  }));
  const summary = { close: 51, date: '2026-01-05', priorClose, change: 1, changePercent: 2 };
  applyRegularClose(desk, 'SPY', summary);
  applyRegularClose(desk, 'SPY', summary);
  expect(desk.list.get().items.get('SPY')).toMatchObject(expected);
});

test.each([
  ['idle', { isSavingData: true }],
  ['error', { isShown: true }],
] as const)('a snapshot leaves the row’s status %s', (status, connection) => {
  vi.stubGlobal('window', { innerWidth: 1440 });
  const desk = createDesk();
  desk.connection.set(connection);
  changeItem(desk.list, 'SPY', (item) => ({ ...item, status }));
  const bar = { date: '2026-01-05T15:00:00.000Z', open: 1, high: 1, low: 1, close: 7, volume: 1 };
  applySnapshot(desk, 'SPY', { bars: [bar], reply: {} as never });
  expect(desk.list.get().items.get('SPY')).toMatchObject({ lastPrice: 7, status });
});

test.each([
  ['today', '2026-01-05T15:00:00Z', ['2026-01-05'], []],
  ['the last session at a weekend', '2026-01-03T15:00:00Z', ['2026-01-02'], [2]],
  ['the last session on a holiday', '2026-01-01T15:00:00Z', ['2025-12-31'], [3]],
  ['the day before one without bars', '2026-01-11T15:00:00Z', ['2026-01-09', '2026-01-08'], [1]],
])('fetchTradingDay loads %s', async (_case, now, days, closes) => {
  vi.setSystemTime(now);
  mockBars({ '2026-01-08': [1], '2026-01-02': [2], '2025-12-31': [3] });
  const { bars } = await fetchTradingDay('SPY', {});
  expect(bars.map(({ close }) => close)).toEqual(closes);
  expect(requestedDays()).toEqual(days);
});
