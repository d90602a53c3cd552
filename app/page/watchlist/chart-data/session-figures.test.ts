import { expect, it } from 'vitest';
import { initialChart } from '../desk/states';
import { dayBarsOf, readSessionPrices } from './session-figures';

const bar = (time: string, open: number) => ({
  date: `2026-03-02T${time}:00-05:00`,
  volume: 1,
  open,
  high: open + 1,
  low: open - 1,
  close: open,
});

it('takes the open from the regular session once it has begun, and the range from all bars', () => {
  const premarket = [bar('04:00', 10), bar('09:29', 20)];
  expect(readSessionPrices('SPY', [])).toBeNull();
  expect(readSessionPrices('SPY', premarket)?.open).toBe(10);
  const day = [...premarket, bar('09:30', 15)];
  expect(readSessionPrices('BTC-USD', day)?.open).toBe(10);
  expect(readSessionPrices('SPY', day)).toEqual({
    open: 15,
    high: 21,
    low: 9,
  });
});

it('never takes the live bars alone for the whole day', () => {
  const shown = { symbol: 'SPY', barSize: '1 min', mode: '' };
  const chart = { ...initialChart, shown, bars: [bar('15:59', 20)] };
  expect(dayBarsOf(chart, 'SPY')).toBe(chart.bars);
  expect(dayBarsOf(chart, 'QQQ')).toEqual([]);
  expect(dayBarsOf({ ...chart, problem: 'failed' }, 'SPY')).toEqual([]);
});
