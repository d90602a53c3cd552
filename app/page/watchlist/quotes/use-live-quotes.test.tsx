import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { createDesk, type Desk } from '../desk/desk';
import { openScriptedSocket } from '../fixtures/scripted-socket';
import type { WatchlistItem } from '../types';
import { useLiveQuotes } from './use-live-quotes';

function Work({ desk }: { desk: Desk }) {
  useLiveQuotes(desk);
  return null;
}

it('says why a symbol can’t be followed, until it can', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const desk = createDesk();
  const follow = vi.spyOn(desk.subscriptions, 'follow').mockReturnValue(() => undefined);
  const { socket } = openScriptedSocket();
  desk.connection.set({ socket, isShown: true });
  const row = { symbol: 'SPY', status: 'idle' } as WatchlistItem;
  desk.list.set({ symbols: ['SPY'], items: new Map([['SPY', row]]) });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Work desk={desk} />));

  const answer = follow.mock.lastCall![1]!;
  const pair = { symbol: 'SPY', barSize: '1 min' };
  const spy = () => desk.list.get().items.get('SPY');
  answer(pair, { success: false, error: 'No provider' });
  expect(spy()).toMatchObject({ status: 'error', problem: 'No provider' });
  answer(pair, { success: true } as Parameters<typeof answer>[1]);
  expect(spy()).toMatchObject({ status: 'connecting', problem: undefined });
  act(() => root.unmount());
});
