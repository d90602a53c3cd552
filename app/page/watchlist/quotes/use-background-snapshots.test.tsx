import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import type { OhlcDataReply } from '../../../shared/ohlc-data';
import { tradingApi, type ApiSocket } from '../../foundation/api';
import { createDesk } from '../desk/desk';
import { addSymbol, removeSymbol } from '../list/list-changes';
import { useBackgroundSnapshots } from './use-background-snapshots';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('reloads the price of a symbol that was removed and added again, even without live prices', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  localStorage.setItem('trading_watchlist', '["BTC-USD"]');
  const prices = { open: 5, high: 5, low: 5, close: 5, volume: 1 };
  vi.spyOn(tradingApi, 'getTradingMonitorOhlc').mockImplementation(async () => {
    const data = [{ date: new Date().toISOString(), ...prices }];
    return { success: true, barSize: '15 mins', data } as OhlcDataReply;
  });
  const desk = createDesk();
  desk.connection.set({ socket: {} as ApiSocket, isConnected: true, feed: 'active' });
  function Work() {
    useBackgroundSnapshots(desk);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const seesPrice = () =>
    vi.waitFor(() => expect(desk.list.get().items.get('BTC-USD')?.lastPrice).toBe(5));
  await act(async () => root.render(<Work />));
  await seesPrice();

  await act(async () => removeSymbol(desk, 'BTC-USD'));
  await act(async () => addSymbol(desk.list, 'BTC-USD'));
  await seesPrice();
  act(() => root.unmount());
});
