/*
 * Tests fetchYahooBars over HTTP against a feed that is started once for the whole file. An
 * environment variable directs the requests to it, and its clock follows `now`, so the open bar is
 * predictable. Faulty or empty replies are ordered with failNext(), just before the request that
 * should meet them.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { startMarketFeedStandIn, type MarketFeedStandIn } from '../../../stand-ins/market-feed';
import type { HistoricalBarsRequest } from '../../shared/historical-bars';
import { etTimeOf } from '../../shared/market-time';
import { fetchYahooBars } from './yahoo-bars';

/** A Wednesday, 10:15:42 in New York. */
let now: number;
let feed: MarketFeedStandIn;
beforeAll(async () => {
  // Passed as a function because `now` gets its value in beforeEach, which runs after this hook.
  feed = await startMarketFeedStandIn({ now: () => now });
});
afterAll(() => feed.stop());
beforeEach(() => {
  now = Date.parse('2026-12-16T15:15:42Z');
  // The added slash checks that a base address ending in one works too.
  vi.stubEnv('YAHOO_FINANCE_CHART_BASE', `${feed.environment.YAHOO_FINANCE_CHART_BASE}/`);
});
afterEach(() => vi.unstubAllEnvs());

/**
 * Asks for one completed trading day, a Tuesday, unless the test overrides a field.
 */
const ask = (request: HistoricalBarsRequest) =>
  fetchYahooBars({ symbol: 'BRK.B', startDate: '2026-12-15', endDate: '2026-12-15', ...request });

describe('fetchYahooBars', () => {
  // The columns are the requested size, extended hours, the size in the answer, the number of
  // bars, and the start of the second and last bar. A session has 390 minutes: 3-minute bars
  // divide it into 130, while 2-hour bars need 4, of which the last covers just 15:30 to 16:00.
  it.each([
    ['1 min', false, '1 min', 390, '09:31:00', '15:59:00'],
    ['3 mins', false, '3 mins', 130, '09:33:00', '15:57:00'],
    ['2 hours', false, '2 hours', 4, '11:30:00', '15:30:00'],
    ['3 hours', false, '3 hours', 3, '12:30:00', '15:30:00'],
    ['1 day', true, '1 day', 1, undefined, '09:30:00'],
    ['1 week', false, '7 days', 1, undefined, '09:30:00'],
  ])('returns bars of %s', async (barSize, extendedHours, answered, count, second, last) => {
    const { data, request, warnings } = await ask({ barSize, extendedHours });
    expect([request['barSize'], warnings, data.length]).toEqual([answered, [], count]);
    expect(etTimeOf(data[0]?.date)).toBe('09:30:00');
    expect([data[1] && etTimeOf(data[1].date), etTimeOf(data.at(-1)?.date)]).toEqual([
      second,
      last,
    ]);
  });

  it('aggregates bars without losing prices or volume', async () => {
    // The default size is 1 minute, so the first three bars cover the same time as the first
    // 3-minute bar.
    const minutes = (await ask({})).data.slice(0, 3);
    const [joined] = (await ask({ barSize: '3 mins' })).data;
    expect(joined).toEqual({
      date: minutes[0]?.date,
      open: minutes[0]?.open,
      high: Math.max(...minutes.map(({ high }) => high)),
      low: Math.min(...minutes.map(({ low }) => low)),
      close: minutes[2]?.close,
      volume: minutes.reduce((sum, { volume }) => sum + volume, 0),
    });
  });

  it('dates the open bar at its start, and returns 1-minute bars instead of shorter ones', async () => {
    const today = { startDate: '2026-12-16', endDate: '2026-12-16' };
    const { data, warnings } = await ask({
      ...today,
      barSize: '15 secs',
      allowBarSizeFallback: true,
    });
    // The clock stands at 10:15:42, but the bar of the current minute must carry 10:15:00.
    expect(etTimeOf(data.at(-1)?.date)).toBe('10:15:00');
    expect(warnings).toEqual([
      'YF historical bars do not support "15 secs"; returned 1 min bars instead.',
    ]);
  });

  // The fallback that turns 15 seconds into 1 minute doesn't extend to 90 seconds, which is
  // refused even with it allowed.
  it.each([
    [{ barSize: '15 secs' }, 'YF does not support bar size "15 secs". Minimum supported'],
    [{ barSize: '90 secs', allowBarSizeFallback: true }, 'YF does not support bar size "90 secs"'],
    [{ startTime: '16:00', endTime: '09:30' }, 'YF historical request end time must be after'],
    [{ startDate: 'soon' }, 'Invalid YF date/time: soon 09:30:00'],
    [{ symbol: 'NO.SUCH' }, 'HTTP 404: No data found, symbol may be delisted'],
  ])('rejects %j', async (request, message) => {
    // toThrow looks for a part of the message, so the table can leave out the rest.
    await expect(ask(request)).rejects.toThrow(message);
  });

  it('reports what is wrong with a reply', async () => {
    // The cases are a body that isn't JSON, JSON without the expected content, and an error with a
    // code but no description, where the code becomes the message.
    for (const [status, body, message] of [
      [500, '<html>', 'YF returned invalid JSON: '],
      [200, '{}', "YF sent an answer that can't be read."],
      [200, '{"chart":{"error":{"code":"Busy"}}}', 'Busy'],
    ] as const) {
      feed.failNext({ status, body });
      await expect(ask({})).rejects.toThrow(message);
    }
  });

  it('retries an empty reply with a number of days', async () => {
    // Well formed, but without a single row, which is the condition for the second attempt.
    const nothing = {
      status: 200,
      body: '{"chart":{"result":[{"meta":{},"indicators":{"quote":[{}]}}],"error":null}}',
    };
    feed.failNext(nothing);
    // The first reply is empty, so these bars come from the retry. More than 390 means that it
    // covers the full Tuesday and part of the open Wednesday.
    expect((await ask({ endDate: '2026-12-16' })).data.length).toBeGreaterThan(390);
    feed.failNext(nothing);
    // Daily bars aren't retried, so the empty reply stands and leads to a warning, not an error.
    expect((await ask({ barSize: '1 day' })).warnings).toEqual([
      'YF returned no bars for the requested range.',
    ]);
  });
});
