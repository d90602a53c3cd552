import { expect, test } from 'vitest';
import { etToInstant } from '../shared/market-time';
import { canLackBars } from './ohlc-session';

// 2024-03-01 is a Friday.
test.each([
  ['a Saturday', '2024-03-02', '2024-03-05 12:00', {}, true],
  ['a Saturday, for a crypto pair', '2024-03-02', '2024-03-05 12:00', { symbol: 'BTC-USD' }, false],
  ['a Saturday, with daily bars', '2024-03-02', '2024-03-05 12:00', { barSize: '1 day' }, false],
  ['a holiday', '2024-02-19', '2024-02-19 12:00', {}, true],
  ['a future day', '2024-03-06', '2024-03-05 12:00', {}, true],
  ['today before the open', '2024-03-05', '2024-03-05 08:00', {}, true],
  [
    'today in the premarket, with extended hours',
    '2024-03-05',
    '2024-03-05 08:00',
    { extendedHours: true },
    false,
  ],
  ['today during the session', '2024-03-05', '2024-03-05 10:00', {}, false],
  [
    'today before the requested start time',
    '2024-03-05',
    '2024-03-05 09:45',
    { startTime: '10:00' },
    true,
  ],
  ['today at the close', '2024-03-05', '2024-03-05 16:00', {}, false],
  ['yesterday after the close', '2024-03-04', '2024-03-05 17:00', {}, false],
  ['Friday, on Monday before the open', '2024-03-01', '2024-03-04 07:00', {}, false],
])('%s', (_case, date, now, more, expected) => {
  const [today = '', time] = now.split(' ');
  const day = { symbol: 'AAPL', date, barSize: '1 min', extendedHours: false, ...more };
  expect(canLackBars(day, etToInstant(today, time)!)).toBe(expected);
});
