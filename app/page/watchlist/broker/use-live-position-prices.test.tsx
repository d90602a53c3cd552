/*
 * Renders the price hook in an empty component and checks the broker store after each scripted
 * event. The steps share one desk, so their order matters: a price is refused, stored, removed by
 * a stream error, stored again and finally cleared by a change of day.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import type { AccountView } from '../../foundation/api';
import { createDesk, type Desk } from '../desk/desk';
import { openScriptedSocket } from '../fixtures/scripted-socket';
import { useLivePositionPrices } from './use-live-position-prices';

function Work({ desk }: { desk: Desk }) {
  useLivePositionPrices(desk);
  return null;
}

afterEach(() => vi.useRealTimers());

it('keeps the prices of positions only while they stream, and only today’s', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ now: Date.parse('2026-01-06T15:00:00Z') });
  const { socket, receive } = openScriptedSocket();
  const desk = createDesk();
  desk.connection.set({ socket, isShown: true });
  desk.chart.set({ date: '2026-01-06' });
  desk.broker.set({ account: { positions: [{ symbol: 'SPY' }] } as AccountView });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Work desk={desk} />));
  const trade = (date: string) =>
    receive('live-tick', { symbol: 'SPY', tick: { date, close: 50, prevClose: 40 } });
  const prices = () => desk.broker.get().marketPrices;

  // The clock stands at 10:00 in New York on January 6, so a trade of January 5 isn't of today.
  trade('2026-01-05T20:00:00Z');
  expect(prices()).toEqual({});
  trade('2026-01-06T14:59:00Z');
  expect(prices()).toEqual({ SPY: 50 });
  receive('live-bar-status', { symbol: 'SPY', status: 'error' });
  expect(prices()).toEqual({});
  trade('2026-01-06T14:59:30Z');
  // The error above removed only the price; the change of day also clears the previous close of
  // 40.
  act(() => desk.chart.set({ date: '2026-01-07' }));
  expect(desk.broker.get()).toMatchObject({ marketPrices: {}, previousCloses: {} });
  act(() => root.unmount());
});
