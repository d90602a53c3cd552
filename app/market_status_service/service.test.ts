import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMarketStatusService } from './service';

beforeEach(() => {
  vi.stubEnv('FINNHUB_API_KEY', '');
});
afterEach(() => vi.unstubAllEnvs());

const noon = (date: string) => () => Date.parse(`${date}T17:00:00Z`);

test.each([
  ['2024-06-08', 'Sat', 'Weekend'],
  ['2024-03-29', 'Fri', 'Good Friday'],
  ['2022-06-20', 'Mon', 'Juneteenth National Independence Day'],
  ['2021-06-18', 'Fri', null],
  ['2021-12-31', 'Fri', null],
  ['2026-07-03', 'Fri', 'Independence Day'],
])(
  'the offline calendar for %s (%s) gives the closing reason %s',
  async (date, weekday, reason) => {
    const getToday = createMarketStatusService({ now: noon(date) });
    expect(await getToday()).toEqual({
      success: true,
      date,
      weekday,
      source: 'offline',
      checkedAt: `${date}T17:00:00.000Z`,
      isOpen: reason === null,
      closed: reason !== null,
      reason,
      earlyClose: false,
      cached: false,
    });
  },
);

/** Fakes Finnhub's two resources. An error is a lost connection, a number an HTTP status. */
function playFinnhub(status: unknown, holidays: unknown) {
  vi.stubEnv('FINNHUB_API_KEY', 'key&1');
  return vi.fn(async (url: string | URL | Request) => {
    const { pathname, search } = new URL(url);
    expect(search).toBe('?exchange=US&token=key%261');
    const answer = pathname.endsWith('/api/v1/stock/market-status') ? status : holidays;
    if (answer instanceof Error) throw answer;
    return typeof answer === 'number'
      ? new Response('', { status: answer })
      : Response.json(answer);
  });
}

const halfDay = {
  data: [
    { atDate: '2024-11-28', eventName: 'Thanksgiving', tradingHour: '' },
    { atDate: '2024-11-29', eventName: 'Thanksgiving (half day)', tradingHour: '09:30-13:00' },
  ],
};
const failed = (reason: string) => ({
  source: 'offline-fallback',
  closed: false,
  warning: `Finnhub unavailable (${reason}); used offline calendar`,
});

test.each([
  [
    'an early close',
    { isOpen: true, holiday: null },
    halfDay,
    { isOpen: true, closed: false, earlyClose: true, reason: 'Thanksgiving (half day)' },
  ],
  [
    'an unscheduled closure without the holiday list',
    { isOpen: false, holiday: 'Day of Mourning' },
    500,
    { isOpen: false, closed: true, earlyClose: false, reason: 'Day of Mourning' },
  ],
  ['a normal day', { isOpen: false }, { data: [] }, { source: 'finnhub', closed: false }],
  ['an HTTP error', 401, halfDay, failed('HTTP 401')],
  ['a lost connection', new Error('fetch failed'), halfDay, failed('fetch failed')],
  ['an invalid reply', 'Hello', halfDay, failed('unexpected answer')],
])('handles %s from Finnhub', async (_, status, holidays, expected) => {
  const fetch = playFinnhub(status, holidays);
  const getToday = createMarketStatusService({ now: noon('2024-11-29'), fetch });
  expect(await getToday()).toMatchObject(expected);
});

test('caches the status for one ET day, unless a refresh is forced', async () => {
  const fetch = playFinnhub({ isOpen: true }, { data: [] });
  let time = Date.parse('2024-06-11T03:00:00Z');
  const getToday = createMarketStatusService({ now: () => time, fetch });
  const first = await getToday();
  expect(first).toMatchObject({ date: '2024-06-10', cached: false });
  time = Date.parse('2024-06-11T03:59:59Z');
  expect(await getToday()).toEqual({ ...first, cached: true });
  expect(await getToday({ force: true })).toMatchObject({
    cached: false,
    checkedAt: '2024-06-11T03:59:59.000Z',
  });
  time += 1000;
  expect(await getToday()).toMatchObject({ date: '2024-06-11', weekday: 'Tue', cached: false });
  expect(fetch).toHaveBeenCalledTimes(6);
});
