import { expect, it } from 'vitest';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { newStrategies } from '../desk/states';
import { takeLiveBar, takeLivePrice } from './live-series';

const bar = (minute: number, close: number): MarketBar => ({
  date: new Date(Date.UTC(2026, 0, 5, 15, minute)).toISOString(),
  ...{ open: close, high: close, low: close, close, volume: 1 },
});

const source = { provider: 'ib', providerLabel: 'IB', dataMode: 'realtime', dataDelay: 0 } as const;

const state = {
  ...newStrategies,
  signalBars: [bar(0, 1)],
  // The selected symbol's one-minute bars are the signal bars.
  strategyBars: { SPY: { '5 mins': [bar(0, 1)] }, AMD: { '1 min': [bar(0, 1)] } },
  alertBars: { SPY: { '1 min': [bar(0, 1)] } },
};

const closesOf = (bars?: readonly MarketBar[]) => bars?.map(({ close }) => close);

it('gives a live bar to all who read its symbol in its size, and begins no list', () => {
  const event: LiveBarEvent = {
    ...{ symbol: 'SPY', barSize: '1 min', isFinal: false, ...source },
    bar: bar(1, 2),
  };
  const { signalBars, strategyBars, alertBars } = takeLiveBar(state, event, true);
  expect(closesOf(signalBars)).toEqual([1, 2]);
  expect(closesOf(alertBars!['SPY']!['1 min'])).toEqual([1, 2]);
  expect(strategyBars).toBe(state.strategyBars);
  expect(takeLiveBar(state, event, false).signalBars).toBe(state.signalBars);
  const unread = takeLiveBar(state, { ...event, symbol: 'IBM' }, false);
  expect(unread).toEqual({
    signalBars: state.signalBars,
    strategyBars: state.strategyBars,
    alertBars: state.alertBars,
  });
});

it('moves the bars of every size by a price that comes alone', () => {
  const event = {
    ...{ symbol: 'SPY', barSize: '1 min', aggregateBar: false, ...source },
    tick: { ...bar(1, 3), last_price: 3, prevClose: null },
  } satisfies LiveTickEvent;
  const { signalBars, strategyBars, alertBars } = takeLivePrice(state, event, true);
  expect(closesOf(signalBars)).toEqual([1, 3]);
  expect(closesOf(alertBars!['SPY']!['1 min'])).toEqual([1, 3]);
  expect(closesOf(strategyBars!['SPY']!['5 mins'])).toEqual([3]);
  expect(strategyBars!['AMD']).toBe(state.strategyBars['AMD']);
});

it('keeps as many bars as strategies read', () => {
  const signalBars = Array.from({ length: 600 }, (_, minute) => bar(minute, 1));
  const event: LiveBarEvent = {
    ...{ symbol: 'SPY', barSize: '1 min', isFinal: false, ...source },
    bar: bar(600, 2),
  };
  const taken = takeLiveBar({ ...state, signalBars }, event, true).signalBars!;
  expect([taken.length, taken.at(-1)!.close]).toEqual([600, 2]);
});
