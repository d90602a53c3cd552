import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createDesk, type Desk } from '../desk/desk';
import { openScriptedSocket } from '../fixtures/scripted-socket';
import type { WatchlistItem } from '../types';
import { useLiveQuotes } from './use-live-quotes';

function Work({ desk }: { desk: Desk }) {
  useLiveQuotes(desk);
  return null;
}

function followSpy() {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const desk = createDesk();
  const follow = vi.spyOn(desk.subscriptions, 'follow').mockReturnValue(() => undefined);
  const { socket, receive } = openScriptedSocket();
  desk.connection.set({ socket, isShown: true });
  const row = { symbol: 'SPY', status: 'idle' } as WatchlistItem;
  desk.list.set({ symbols: ['SPY'], items: new Map([['SPY', row]]) });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Work desk={desk} />));
  onTestFinished(() => act(() => root.unmount()));
  return { follow, receive, spy: () => desk.list.get().items.get('SPY') };
}

it('says why a symbol can’t be followed, until it can', () => {
  const { follow, spy } = followSpy();

  const answer = follow.mock.lastCall![1]!;
  const pair = { symbol: 'SPY', barSize: '1 min' };
  answer(pair, { success: false, error: 'No provider' });
  expect(spy()).toMatchObject({ status: 'error', problem: 'No provider' });
  answer(pair, { success: true } as Parameters<typeof answer>[1]);
  expect(spy()).toMatchObject({ status: 'connecting', problem: undefined });
});

it('shows an outage that comes right after a price', () => {
  vi.useFakeTimers({ now: Date.parse('2026-01-06T15:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  const { receive, spy } = followSpy();
  for (const close of [50, 51]) {
    receive('live-tick', { symbol: 'SPY', tick: { date: '2026-01-06T15:00:00Z', close } });
    vi.advanceTimersByTime(1);
  }
  receive('live-bar-status', { symbol: 'SPY', status: 'error' });
  vi.advanceTimersByTime(1000);
  expect(spy()).toMatchObject({ status: 'error', lastPrice: 51 });
});
