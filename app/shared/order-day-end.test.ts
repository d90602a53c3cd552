import { expect, test } from 'vitest';
import { etToInstant, formatEtTimestamp } from './market-time';
import { findOrderEnd } from './order-day-end';

test.each([
  ['in the evening, for the next day', '2026-12-28 18:00', '2026-12-29 16:00'],
  ['before the open, for that day', '2026-12-29 08:00', '2026-12-29 16:00'],
  ['on a half day', '2026-11-27 10:00', '2026-11-27 13:00'],
  ['after a half day, before a weekend', '2026-11-27 13:05', '2026-11-30 16:00'],
  ['before a holiday and a weekend', '2026-12-24 18:00', '2026-12-28 16:00'],
  ['on the weekend of a clock change', '2026-10-31 12:00', '2026-11-02 16:00'],
  ['outside regular hours, too', '2026-12-28 18:00', '2026-12-28 20:00', { outsideRth: true }],
  ['for a pair, until midnight', '2026-12-26 18:00', '2026-12-27 00:00', { symbol: 'BTC-USD' }],
])('a strategy’s entry that was sent %s ends with its day', (_, sent, end, terms = {}) => {
  const [date, time] = sent.split(' ');
  const orderTime = new Date(etToInstant(date, time)!).toISOString();
  const entry = { symbol: 'AAPL', outsideRth: false, orderRef: 'PYSTRAT-1', orderTime, ...terms };
  expect(formatEtTimestamp(findOrderEnd(entry))).toContain(end);
  expect(findOrderEnd({ ...entry, orderRef: 'MANUAL-1' })).toBeNull();
});
