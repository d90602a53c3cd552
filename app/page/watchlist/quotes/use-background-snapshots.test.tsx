import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import type { OhlcDataReply } from '../../../shared/ohlc-data';
import { tradingApi, type ApiSocket } from '../../foundation/api';
import { createDesk } from '../desk/desk';
import { addSymbol, removeSymbol } from '../list/list-changes';
import { useBackgroundSnapshots } from './use-background-snapshots';
import { findPriceProblem } from './use-standing-prices';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Runs the work for one symbol. Each day's bars close at `priceOn` its date. */
async function startWork(symbol: string, priceOn: (date: string) => number) {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  localStorage.setItem('trading_watchlist', JSON.stringify([symbol]));
  vi.spyOn(tradingApi, 'getTradingMonitorOhlc').mockImplementation(async (_, date) => {
    const close = priceOn(date);
    const prices = { open: close, high: close, low: close, close, volume: 1 };
    const data = [{ date: new Date().toISOString(), ...prices }];
    return { success: true, barSize: '15 mins', data } as OhlcDataReply;
  });
  const desk = createDesk();
  desk.connection.set({ socket: {} as ApiSocket, isConnected: true, isShown: true });
  function Work() {
    useBackgroundSnapshots(desk);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Work />));
  return { desk, root };
}

it('loads the previous close when a new day begins, before a share has traded', async () => {
  vi.useFakeTimers({
    now: new Date('2026-12-17T20:00:00-05:00'),
    toFake: ['Date', 'setInterval', 'clearInterval'],
  });
  const { desk, root } = await startWork('AAPL', (date) => Number(date.slice(-2)));
  const seesClose = (close: number) =>
    vi.waitFor(() => expect(desk.list.get().items.get('AAPL')?.previousClose).toBe(close));
  await seesClose(16);
  vi.setSystemTime(new Date('2026-12-18T04:00:00-05:00'));
  await act(async () => vi.advanceTimersByTime(10_000));
  await seesClose(17);
  act(() => root.unmount());
});

it('reloads the price of a symbol that was removed and added again, even without live prices', async () => {
  const { desk, root } = await startWork('BTC-USD', () => 5);
  const seesPrice = () =>
    vi.waitFor(() => expect(desk.list.get().items.get('BTC-USD')?.lastPrice).toBe(5));
  await seesPrice();

  await act(async () => removeSymbol(desk, 'BTC-USD'));
  await act(async () => addSymbol(desk.list, 'BTC-USD'));
  await seesPrice();
  act(() => root.unmount());
});

it('says why a row has no price, and tries again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let isRefused = true;
  const { desk, root } = await startWork('BTC-USD', () => {
    if (isRefused) throw new Error('Too many requests.');
    return 5;
  });
  const readRow = () => desk.list.get().items.get('BTC-USD')!;
  await act(async () => vi.advanceTimersByTimeAsync(0));
  expect(findPriceProblem(readRow())).toBe('Too many requests.');

  isRefused = false;
  await act(async () => vi.advanceTimersToNextTimerAsync());
  expect(readRow().lastPrice).toBe(5);
  expect(findPriceProblem(readRow())).toBeUndefined();
  act(() => root.unmount());
});
