/*
 * Checks how a provider's market hours become a session, and how a row's stored figures become the
 * ones shown. The display cases run one row at two moments of the same Monday, with and without
 * market hours on the quote, so either the quote or the clock decides the session. The last two
 * cases cover a regular close that is outdated or unknown.
 */
import { describe, expect, it, test } from 'vitest';
import { createWatchlistItem } from '../list/items';
import { lastCompletedSessionDate } from '../market-day';
import { getQuoteDisplay } from './quote-display';
import { quoteSessionOf } from './quote-fields';

/**
 * 17:00 in New York, an hour after the close; `noon` is 12:00 there, within the session.
 */
const evening = Date.parse('2026-01-05T22:00:00Z');
const noon = Date.parse('2026-01-05T17:00:00Z');

test.each([
  ['regular', 'regular'],
  ['REGULAR_MARKET', 'regular'],
  ['Post-Market', 'extended'],
  ['after hours', 'extended'],
  ['pre', 'extended'],
  ['closed', 'closed'],
  ['post closed', 'closed'],
  [1, 'regular'],
  [2, 'extended'],
  [3, 'extended'],
  [4, 'closed'],
  [' ', null],
  [null, null],
])('reads market hours %j as session %j', (marketHours, session) => {
  expect(quoteSessionOf(marketHours)).toBe(session);
});

describe('getQuoteDisplay', () => {
  const item = createWatchlistItem('SPY', {
    lastPrice: 101,
    change: 3,
    changePercent: 3.06,
    regularSessionPrice: 100,
    regularSessionChange: 2,
    regularSessionChangePercent: 2.04,
  });
  const close = { primaryPrice: 100, primaryChange: 2, primaryChangePercent: 2.04 };
  const last = { primaryPrice: 101, primaryChange: 3, primaryChangePercent: 3.06 };
  // The last price of 101 less the close of 100 is 1, which is 1% of 100.
  const sinceClose = { secondaryPrice: 101, secondaryChange: 1, secondaryChangePercent: 1 };
  const nothing = { secondaryPrice: null, secondaryChange: null, secondaryChangePercent: null };

  test.each([
    ['after the close, by the quote', 'post', noon, { ...close, ...sinceClose }],
    ['at night', 'closed', noon, { ...close, ...sinceClose }],
    [
      'in the session, by the quote rather than the clock',
      'regular',
      evening,
      { ...last, ...nothing },
    ],
    ['after the close, by the clock', null, evening, { ...close, ...sinceClose }],
    ['in the session, by the clock', null, noon, { ...last, ...nothing }],
  ])('returns the figures %s', (_case, marketHours, now, figures) => {
    const showExtendedQuote = figures.secondaryPrice !== null;
    // Dates the stored close to the session that counts as the latest at `now`, as it would
    // otherwise be ignored.
    const regularSessionDate = lastCompletedSessionDate(now);
    const display = getQuoteDisplay({ ...item, marketHours, regularSessionDate }, now);
    expect(display).toEqual({ ...figures, showExtendedQuote });
  });

  // On Monday evening, Friday's close no longer counts. With no last price either, the row has
  // nothing to show.
  it("doesn't return an earlier session's close as the latest", () => {
    const stored = { ...item, lastPrice: null, change: null, changePercent: null };
    const display = getQuoteDisplay({ ...stored, regularSessionDate: '2026-01-02' }, evening);
    expect(display).toMatchObject({
      primaryPrice: null,
      primaryChange: null,
      secondaryPrice: null,
    });
  });

  it('returns only the after-hours percentage while the regular close is unknown', () => {
    // Without a close there is no base to calculate from, so the reported 0.4 is passed on alone.
    const early = { ...item, regularSessionPrice: null, afterHoursChangePercent: 0.4 };
    const figures = { ...last, ...nothing, secondaryChangePercent: 0.4, showExtendedQuote: true };
    expect(getQuoteDisplay({ ...early, marketHours: 'pre' }, noon)).toEqual(figures);
  });
});
