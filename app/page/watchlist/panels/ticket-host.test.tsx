import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AccountView } from '../../foundation/api';
import { show } from '../../foundation/fixtures/show';
import { createDesk } from '../desk/desk';
import type { ChartState } from '../desk/states';
import { selectSymbol } from '../list/select-symbol';
import { useTicketHost } from './ticket-host';

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-01-06T15:00:00Z') }));
afterEach(() => void vi.useRealTimers());

const streams = {
  liveStatus: 'streaming',
  lastRealtimeUpdate: '2026-01-06T14:59:00Z',
} as const satisfies Partial<ChartState>;

it.each<[string, Partial<ChartState>, AccountView['broker'], boolean]>([
  ['streams', streams, 'simulation', false],
  ['is from before an outage', { ...streams, liveStatus: 'error' }, 'simulation', true],
  ['has never come', {}, 'simulation', true],
  ['is loading', { isLoading: true }, 'simulation', false],
  ['is the broker’s own', { ...streams, liveStatus: 'error' }, 'alpaca', false],
])('knows whether a held symbol without a row has a price that %s', (_, chart, broker, isOld) => {
  const desk = createDesk();
  const positions = [{ symbol: 'NFLX', position: 10, marketPrice: 100 }];
  desk.broker.set({ account: { broker, positions } as AccountView });
  selectSymbol(desk, 'NFLX');
  desk.chart.set(chart);
  let isPriceOld: boolean | undefined;
  function Host() {
    ({ isPriceOld } = useTicketHost(desk, 'NFLX'));
    return null;
  }
  show(<Host />);
  expect(isPriceOld).toBe(isOld);
});
