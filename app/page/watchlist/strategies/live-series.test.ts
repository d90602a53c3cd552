import { expect, it } from 'vitest';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import type { StrategySeries } from '../types';
import { initialStrategies } from '../desk/states';
import { applyLiveBar, applyLivePrice } from './live-series';

const bar = (minute: number, close: number): MarketBar => ({
  date: new Date(Date.UTC(2026, 0, 5, 15, minute)).toISOString(),
  open: close,
  high: close,
  low: close,
  close,
  volume: 1,
});

const source = { provider: 'ib', providerLabel: 'IB', dataMode: 'realtime', dataDelay: 0 } as const;

const series: StrategySeries = { bars: [bar(0, 1)], history: 'loaded', error: null };
const state = {
  ...initialStrategies,
  strategyBars: { SPY: { '1 min': series, '5 mins': series }, AMD: { '1 min': series } },
};

const closesOf = (bars?: readonly MarketBar[]) => bars?.map(({ close }) => close);

it('adds a live bar to all series of its symbol and bar size, and creates none', () => {
  const event: LiveBarEvent = {
    symbol: 'SPY',
    barSize: '1 min',
    isFinal: false,
    ...source,
    bar: bar(1, 2),
  };
  const { strategyBars } = applyLiveBar(state, event);
  expect(closesOf(strategyBars['SPY']!['1 min']!.bars)).toEqual([1, 2]);
  expect(strategyBars['SPY']!['5 mins']).toBe(series);
  const unread = applyLiveBar(state, { ...event, symbol: 'IBM' });
  expect(unread.strategyBars).toBe(state.strategyBars);
});

it('updates the bars of every size with a price that belongs to no bar', () => {
  const event = {
    symbol: 'SPY',
    barSize: '1 min',
    aggregateBar: false,
    ...source,
    tick: { ...bar(1, 3), last_price: 3, prevClose: null },
  } satisfies LiveTickEvent;
  const { strategyBars } = applyLivePrice(state, event);
  expect(closesOf(strategyBars['SPY']!['1 min']!.bars)).toEqual([1, 3]);
  expect(closesOf(strategyBars['SPY']!['5 mins']!.bars)).toEqual([3]);
  expect(strategyBars['AMD']).toBe(state.strategyBars['AMD']);
});

it('keeps only as many bars as strategies read', () => {
  const bars = Array.from({ length: 1440 }, (_, minute) => bar(minute, 1));
  const event: LiveBarEvent = {
    symbol: 'SPY',
    barSize: '1 min',
    isFinal: false,
    ...source,
    bar: bar(1440, 2),
  };
  const strategyBars = { SPY: { '1 min': { ...series, bars } } };
  const taken = applyLiveBar({ ...state, strategyBars }, event).strategyBars['SPY']!['1 min']!.bars;
  expect([taken.length, taken.at(-1)!.close]).toEqual([1440, 2]);
});
