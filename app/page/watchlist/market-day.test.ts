import { expect, test } from 'vitest';
import { currentTradingDate, isMarketClosed, lastCompletedSessionDate } from './market-day';

// Monday, January 5, 2026; New York is five hours behind UTC.
test.each([
  ['Monday 00:30', '2026-01-05T05:30:00Z', 'closed', '2026-01-02', '2026-01-02'],
  ['Monday 04:00', '2026-01-05T09:00:00Z', 'open', '2026-01-05', '2026-01-02'],
  ['Monday 09:29:59', '2026-01-05T14:29:59Z', 'open', '2026-01-05', '2026-01-02'],
  ['Monday 09:30', '2026-01-05T14:30:00Z', 'open', '2026-01-05', '2026-01-02'],
  ['Monday 15:59:59', '2026-01-05T20:59:59Z', 'open', '2026-01-05', '2026-01-02'],
  ['Monday 16:00', '2026-01-05T21:00:00Z', 'open', '2026-01-05', '2026-01-05'],
  ['Monday 20:00', '2026-01-06T01:00:00Z', 'closed', '2026-01-05', '2026-01-05'],
  ['Tuesday 02:00', '2026-01-06T07:00:00Z', 'closed', '2026-01-05', '2026-01-05'],
  ['Saturday noon', '2026-01-10T17:00:00Z', 'closed', '2026-01-09', '2026-01-09'],
  ['Sunday 17:00', '2026-01-11T22:00:00Z', 'closed', '2026-01-09', '2026-01-09'],
  ['a summer Monday 09:30', '2026-07-06T13:30:00Z', 'open', '2026-07-06', '2026-07-02'],
  ['Christmas noon', '2026-12-25T17:00:00Z', 'closed', '2026-12-24', '2026-12-24'],
  ['Christmas Eve 12:59', '2026-12-24T17:59:00Z', 'open', '2026-12-24', '2026-12-23'],
  ['Christmas Eve 13:00', '2026-12-24T18:00:00Z', 'open', '2026-12-24', '2026-12-24'],
])('market state and session dates: %s', (_time, now, market, tradingDate, completed) => {
  const time = Date.parse(now);
  expect(isMarketClosed('SPY', time)).toBe(market === 'closed');
  expect(currentTradingDate('SPY', time)).toBe(tradingDate);
  expect(lastCompletedSessionDate(time)).toBe(completed);
});

test('crypto pairs trade around the clock', () => {
  const saturday = Date.parse('2026-01-10T17:00:00Z');
  expect(isMarketClosed('BTC-USD', saturday)).toBe(false);
  expect(currentTradingDate('BTC-USD', saturday)).toBe('2026-01-10');
});
