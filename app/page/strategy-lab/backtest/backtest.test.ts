import { expect, it } from 'vitest';
import type { BacktestTrade } from '../../../shared/python-strategies';
import { backtestDateWindow } from './date-window';
import { buildBacktestEquityCurve, labelMarkers } from './equity-curve';

it.each([
  ['1d', '2024-05-31'],
  ['5d', '2024-05-27'],
  ['1m', '2024-05-01'],
  ['2m', '2024-03-29'],
  ['3m', '2024-03-01'],
] as const)('on Monday, June 3, 2024, the window %s starts on %s', (period, startDate) => {
  expect(backtestDateWindow(period, '2024-06-03')).toEqual({ startDate, endDate: '2024-05-31' });
});

it('builds the equity curve in order of exit, with one point per second', () => {
  const at = (seconds: number) => new Date(seconds * 1000).toISOString();
  const trade = (exit: number | null, pnl: number) =>
    ({ entryDate: at(5), exitDate: exit && at(exit), pnl }) as BacktestTrade;
  const trades = [
    trade(30, 5),
    trade(20, 12.4),
    trade(20, -12.4),
    trade(20, 12.2),
    trade(null, 99),
  ];
  const curve = buildBacktestEquityCurve(
    { trades, range: { start: at(1), bars: 9, seenAtOnce: 9 } },
    100,
  );
  expect(curve?.points.map(({ time, value }) => `${time} ${value.toFixed(1)}`)).toEqual([
    '1 100.0',
    '20 112.4',
    '30 117.2',
  ]);
  expect(curve?.markers.map(({ text }) => text)).toEqual(['+$12', '-$12', '+$5']);
  expect(buildBacktestEquityCurve({ trades: [trade(null, 1)] }, 100)).toBeNull();
});

it('labelMarkers omits amounts that would overlap', () => {
  const markers = [0, 60, 90, 150].map((time) => ({ time, isGain: true, text: `$${time}` }));
  expect(labelMarkers(markers, (time) => time)).toEqual(['$0', '', '', '$150']);
  expect(labelMarkers(markers, (time) => time * 2)).toEqual(['$0', '$60', '$90', '$150']);
});
