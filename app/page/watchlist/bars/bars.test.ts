import { describe, expect, it, test } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
import type { OhlcData, OhlcDataReply } from '../../../shared/ohlc-data';
import { liveBarLimit, mergeLiveBar, mergeLivePrice } from './live-bars';
import { readHistory } from './read-bars';

/** A winter day: 08:00 in New York is 13:00 UTC. */
const at = (time: string) => `2026-01-05T${time}.000Z`;

const bar = (time: string, [open, high, low, close]: number[], volume = 100) =>
  ({ date: at(time), open, high, low, close, volume }) as MarketBar;

const flat = (time: string, price: number, volume?: number) =>
  bar(time, [price, price, price, price], volume);

const reply = (data: unknown[]) => ({ success: true, data }) as OhlcData;

/** Ranges of 0.10 and bodies of 0.05, up to 08:02 in New York. */
const quietMinutes = Array.from({ length: 20 }, (_, index) =>
  bar(`12:${40 + index}:00`, [99.97, 100.03, 99.93, 100.02]),
);
quietMinutes.push(bar('13:02:00', [99.97, 100.03, 99.93, 100]));

describe('a history', () => {
  it('is in the order of time, without what would stop a chart', () => {
    const text = { ...flat('15:01:00', 1), open: '101.5', volume: undefined };
    const unusable = [
      { ...flat('15:02:00', 1), close: 'x' },
      { ...flat('15:03:00', 1), date: '' },
    ];
    const bars = readHistory(reply([...unusable, flat('15:04:00', 2), text, flat('15:05:00', 3)]));
    expect(bars).toMatchObject([{ open: 101.5, volume: 0 }, { close: 2 }, { close: 3 }]);
    expect(readHistory(reply(bars), 2)).toEqual(bars.slice(1));
  });

  it('is an error when the server has none', () => {
    const failure: OhlcDataReply = { success: false, error: 'No provider', data: [], count: 0 };
    expect(() => readHistory(failure)).toThrow('No provider');
  });
});

describe('a spike in the early premarket', () => {
  const spike = bar('13:03:00', [100, 103, 99.5, 102.5], 5000);
  const after = bar('13:04:00', [100.1, 100.15, 100.05, 100.1]);

  it('becomes a bar between its neighbours', () => {
    const bars = readHistory(reply([...quietMinutes, spike, after]));
    const repaired = bars.at(-2)!;
    expect(repaired.open).toBe(100);
    expect(repaired.close).toBeCloseTo(100.05, 9);
    expect(repaired.high).toBeCloseTo(100.085, 9);
    expect(repaired.low).toBeCloseTo(99.965, 9);
    expect(repaired.volume).toBe(100);
    expect(bars.toSpliced(-2, 1)).toEqual([...quietMinutes, after]);
  });

  it('becomes a calm walk when several follow one another', () => {
    const second = { ...spike, date: at('13:04:00') };
    const third = { ...spike, date: at('13:05:00') };
    const next = { ...after, date: at('13:06:00') };
    const bars = readHistory(reply([...quietMinutes, spike, second, third, next])).slice(-4, -1);
    expect(bars.map(({ open }) => open)).toEqual([100, 100, expect.closeTo(100.05, 9)]);
    expect(bars.map(({ close }) => close)).toEqual([
      100,
      expect.closeTo(100.05, 9),
      expect.closeTo(100.1, 9),
    ]);
  });

  it('is gone from live bars too, at the latest when the next minute begins', () => {
    const lastOfWindow = { ...spike, date: at('13:06:00') };
    const live = mergeLiveBar(quietMinutes, { bar: lastOfWindow });
    const next = { ...after, date: at('13:07:00') };
    const bars = mergeLiveBar(live, { bar: next });
    expect(bars.at(-2)!.high).toBeLessThan(100.2);
  });

  it('is one as the premarket opens too, compared with the evening before', () => {
    const evening = quietMinutes.map((quiet) => ({
      ...quiet,
      date: new Date(Date.parse(quiet.date) - 14 * 3_600_000).toISOString(),
    }));
    const first = bar('09:00:00', [84, 84, 84, 84], 0);
    const next = bar('09:01:00', [101, 101.1, 100.9, 101]);
    const bars = readHistory(reply([...evening, first, next]));
    expect(bars.at(-2)!.low).toBeGreaterThan(99.9);
    expect(bars.at(-1)).toEqual(next);

    const day = [first, next, { ...next, date: at('09:02:00') }];
    expect(readHistory(reply(day), 3, 100)[0]!.low).toBeGreaterThan(99.9);
    expect(readHistory(reply(day), 3, 84)).toEqual(day);
  });

  it('is news when the prices after it stay where it went', () => {
    const news = [
      bar('13:03:00', [100, 106, 99.9, 105], 9000),
      bar('13:04:00', [105, 108, 104, 107], 9000),
      bar('13:05:00', [107, 107.5, 103, 104], 9000),
      bar('13:06:00', [104, 105, 103.5, 104.5], 500),
    ];
    const history = [...quietMinutes, ...news];
    expect(readHistory(reply(history))).toEqual(history);
    const live = news.reduce((bars, one) => mergeLiveBar(bars, { bar: one }), quietMinutes);
    expect(live).toEqual(history);
  });

  it('stays at any other time', () => {
    const later = quietMinutes.map((quiet) => ({
      ...quiet,
      date: new Date(Date.parse(quiet.date) + 3_600_000).toISOString(),
    }));
    const move = { ...spike, date: at('14:03:00') };
    expect(readHistory(reply([...later, move])).at(-1)).toEqual(move);
  });
});

describe('a live bar', () => {
  const bars = [flat('15:00:00', 10, 500), flat('15:01:00', 11, 700)];

  test.each([
    ['goes on the last one', flat('15:01:00', 12, 900), [10, 12], 900],
    ['follows', flat('15:02:00', 12, 5), [10, 11, 12], 5],
    ['corrects an earlier one', flat('15:00:00', 12, 900), [12, 11], 700],
    ['fills a gap', flat('15:00:30', 12, 900), [10, 12, 11], 700],
    ['without a price is left out', flat('15:02:00', NaN), [10, 11], 700],
  ])('%s', (_case, live, closes, volume) => {
    const merged = mergeLiveBar(bars, { bar: live });
    expect(merged.map(({ close }) => close)).toEqual(closes);
    expect(merged.at(-1)!.volume).toBe(volume);
    expect(bars).toHaveLength(2);
  });

  it('that ends minutes late leaves what the history has told meanwhile', () => {
    const later = [...bars, flat('15:02:00', 12), flat('15:03:00', 13)];
    expect(mergeLiveBar(later, { bar: flat('15:01:00', 9, 5) })).toBe(later);
  });

  it('is the same one in another time zone', () => {
    const live = { ...flat('15:01:00', 12), date: '2026-01-05T10:01:00-05:00' };
    expect(mergeLiveBar(bars, { bar: live })).toHaveLength(2);
  });

  it('that is followed since its middle keeps what a history tells of its beginning', () => {
    const begun = bar('15:02:00', [10, 14, 9, 11], 700);
    const since = bar('15:02:00', [11, 12, 11, 12], 5);
    const [merged] = mergeLiveBar([begun], { bar: since });
    expect(merged).toMatchObject({ open: 10, high: 14, low: 9, close: 12, volume: 700 });
  });
});

describe('a live price', () => {
  const minutes = [flat('15:04:00', 10), bar('15:05:00', [10, 12, 9, 11])];
  const live = (barSize: string, time: string, close: number) => {
    return { symbol: 'AAPL', barSize, tick: { date: at(time), close } };
  };

  test.each([
    ['moves its bar', '15:05:59', 13, ['15:05:00', 10, 13, 9, 13]],
    ['stretches it downwards', '15:05:59', 8, ['15:05:00', 10, 12, 8, 8]],
    ['begins the next, without what nobody has paid', '15:06:10', 15, ['15:06:00', 15, 15, 15, 15]],
    ['of a clock that is behind moves the newest bar', '15:01:30', 13, ['15:05:00', 10, 13, 9, 13]],
  ])('%s', (_case, time, close, [start, open, high, low, last]) => {
    const bars = mergeLivePrice(minutes, live('1 min', time, close));
    expect(bars.at(-1)).toMatchObject({ date: at(start as string), open, high, low, close: last });
    expect(bars.at(-1)!.volume).toBe(start === '15:06:00' ? 0 : 100);
  });

  it('that is much too late begins no bar', () => {
    expect(mergeLivePrice(minutes, live('1 min', '14:59:00', 9))).toBe(minutes);
  });

  it('begins an empty list, in bars of any length', () => {
    const [first] = mergeLivePrice([], live('5 secs', '15:00:07', 9));
    expect(first).toEqual({ ...flat('15:00:05', 9), volume: 0 });
    expect(mergeLivePrice([], live('soon', '15:00:07', 9))).toEqual([]);
  });
});

test.each([
  ['1 min', 600],
  ['1 day', 600],
  ['30 secs', 240],
  ['15 secs', 480],
  ['5 secs', 1440],
])('strategies read up to two hours of short bars: %s', (barSize, limit) => {
  expect(liveBarLimit(barSize)).toBe(limit);
});
