import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { normalizePositionsResponse } from '../../foundation/api';
import { createDesk } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import { getPositionPrices } from './position-prices';

beforeEach(() => void vi.stubGlobal('window', { innerWidth: 1440 }));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each([
  ['on Friday evening, from the close before', '2026-03-06T23:00:00Z', 190],
  ['on Sunday, from the last price', '2026-03-08T17:00:00Z', 201],
  ['on Monday before the open, from the last close', '2026-03-09T12:00:00Z', 190],
])('the daily P&L counts %s', (_name, now, expected) => {
  vi.useFakeTimers({ now: new Date(now) });
  const desk = createDesk();
  const row = createWatchlistItem('NVDA', { lastPrice: 201, previousClose: 190 });
  desk.list.set({ items: new Map([['NVDA', row]]) });
  const position = { symbol: 'NVDA', position: 10, averageCost: 150, marketPrice: 200 };
  desk.broker.set({
    account: normalizePositionsResponse({ success: true, positions: [position] } as never),
  });
  expect(getPositionPrices(desk).previousClosesBySymbol).toEqual({ NVDA: expected });
});

test.each([
  ['while its stream is down', { lastUpdate: '2026-03-09T14:00:00Z', status: 'error' }],
  ['before the day’s first trade', { lastUpdate: '2026-03-06T21:00:00Z', status: 'streaming' }],
] as const)('a position counts at the broker’s price %s', (_name, quote) => {
  vi.useFakeTimers({ now: new Date('2026-03-09T17:00:00Z') });
  const desk = createDesk();
  const closes = { previousClose: 190, previousCloseDate: '2026-03-06' };
  const row = createWatchlistItem('NVDA', { lastPrice: 201, ...closes, ...quote });
  desk.list.set({ items: new Map([['NVDA', row]]) });
  const position = { symbol: 'NVDA', position: 10, averageCost: 150, marketPrice: 160 };
  desk.broker.set({
    account: normalizePositionsResponse({ success: true, positions: [position] } as never),
  });
  expect(getPositionPrices(desk)).toEqual({
    marketPricesBySymbol: {},
    previousClosesBySymbol: { NVDA: null },
  });
});
