import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { createDesk, type Desk } from '../desk/desk';
import { openScriptedSocket } from '../fixtures/scripted-socket';
import { useLiveStrategyBars } from './use-live-strategy-bars';

const bar = (date: string, close: number) => ({
  date,
  open: close,
  high: close,
  low: close,
  close,
  volume: 1,
});

function Work({ desk }: { desk: Desk }) {
  useLiveStrategyBars(desk);
  return null;
}

afterEach(() => vi.useRealTimers());

it("ignores yesterday's last bar, which the stream finishes after a split", () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ now: Date.parse('2026-01-06T14:30:00Z') });
  const { socket, receive } = openScriptedSocket();
  const desk = createDesk();
  const yesterday = bar('2026-01-05T14:30:00.000Z', 50);
  act(() => {
    desk.connection.set({ socket });
    desk.strategies.set({
      strategyBars: { SPY: { '1 day': { bars: [yesterday], history: 'loaded', error: null } } },
    });
  });
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Work desk={desk} />));

  const days = [bar('2026-01-05T14:30:00.000Z', 100), bar('2026-01-06T14:30:00.000Z', 51)];
  for (const day of days) receive('live-bar', { symbol: 'SPY', barSize: '1 day', bar: day });

  const { bars } = desk.strategies.get().strategyBars['SPY']!['1 day']!;
  expect(bars.map(({ close }) => close)).toEqual([50, 51]);
  act(() => root.unmount());
});
