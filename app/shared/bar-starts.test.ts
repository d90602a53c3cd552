import { expect, test } from 'vitest';
import { findBarStart, findClosedUntil } from './bar-starts';
import { barSizeToSeconds } from './bar-sizes';
import { etToInstant, formatEtTimestamp } from './market-time';

/** Wednesday 2024-07-03 closes at 13:00, the day before a holiday. */
test.each([
  ['AAPL', '1 min', '2024-07-02 10:44:59', '2024-07-02 10:44:00'],
  ['AAPL', '20 mins', '2024-07-02 09:49:59', '2024-07-02 09:30:00'],
  ['AAPL', '1 hour', '2024-07-02 09:29:59', '2024-07-02 09:00:00'],
  ['AAPL', '1 hour', '2024-07-02 10:29:59', '2024-07-02 09:30:00'],
  ['AAPL', '4 hours', '2024-07-02 15:59:59', '2024-07-02 13:30:00'],
  ['AAPL', '4 hours', '2024-07-02 16:00:00', '2024-07-02 16:00:00'],
  ['AAPL', '4 hours', '2024-07-03 13:00:00', '2024-07-03 13:00:00'],
  ['AAPL', '1 day', '2024-07-02 15:59:59', '2024-07-02 09:30:00'],
  ['AAPL', '1 day', '2024-07-02 09:29:59', null],
  ['AAPL', '1 day', '2024-07-03 13:00:00', null],
  ['AAPL', '1 day', '2024-07-04 12:00:00', null],
  // That week's Monday was a holiday.
  ['AAPL', '1 week', '2024-09-05 12:00:00', '2024-09-03 09:30:00'],
  ['BTC-USD', '4 hours', '2024-07-06 09:30:00', '2024-07-06 08:00:00'],
  ['BTC-USD', '1 day', '2024-07-06 19:59:59', '2024-07-06 00:00:00'],
  ['BTC-USD', '1 day', '2024-07-06 20:00:00', '2024-07-07 00:00:00'],
  ['BTC-USD', '1 week', '2024-07-07 20:00:00', '2024-07-08 00:00:00'],
  ['BTC-USD', '1 week', '2024-07-07 12:00:00', '2024-07-01 00:00:00'],
])('the %s bar of %s at %s starts at %s', (symbol, barSize, time, start) => {
  const instant = etToInstant(time.slice(0, 10), time.slice(11))!;
  const found = findBarStart(instant, barSizeToSeconds(barSize)!, symbol);
  expect(found && formatEtTimestamp(found)).toBe(start && `${start} ET`);
});

/** Friday is a holiday. */
test.each([
  ['1 day', '2024-03-27 17:00:00', '2024-03-27 17:00:00'],
  ['1 week', '2024-03-27 17:00:00', '2024-03-25 09:30:00'],
  ['1 week', '2024-03-28 08:00:00', '2024-03-25 09:30:00'],
  ['1 week', '2024-03-28 17:00:00', '2024-03-28 17:00:00'],
])('outside market hours, bars of %s at %s have closed until %s', (barSize, time, until) => {
  const now = etToInstant(time.slice(0, 10), time.slice(11))!;
  const found = findClosedUntil(now, barSizeToSeconds(barSize)!, 'AAPL');
  expect(formatEtTimestamp(found)).toBe(`${until} ET`);
});
