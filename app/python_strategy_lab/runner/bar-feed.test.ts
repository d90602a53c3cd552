import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InternalLiveBarSubscription } from '../../market_data';
import type { HistoricalBarsCache, HistoricalBarsPayload } from '../../shared/historical-bars';
import type { LiveBarEvent } from '../../shared/live-bars';
import type { MarketBar } from '../../shared/market-bars';
import { etToInstant } from '../../shared/market-time';
import { StrategyBarFeed } from './bar-feed';
import { etHhmm } from './clock';

const instant = (time: string) => etToInstant('2026-03-02', time)!;
const request = { symbol: 'SOXL', barSize: '1 min', lookbackDays: 3, extendedHours: false };

function bar(time: string, [open, high, low, close, volume] = [1, 1, 1, 1, 1]): MarketBar {
  return { date: new Date(instant(time)).toISOString(), open, high, low, close, volume };
}

function openFeed() {
  const listeners = new Set<(event: LiveBarEvent) => void>();
  const history = vi.fn((): MarketBar[] => []);
  const cache: HistoricalBarsCache = {};
  const warnings = ['Some days are missing.'];
  const feed = new StrategyBarFeed({
    marketDataRouter: {
      getHistoricalBars: async () =>
        ({ success: true, data: history(), cache, warnings }) as HistoricalBarsPayload,
    },
    streamManager: {
      subscribeInternalLiveBars(_, onBar) {
        listeners.add(onBar);
        const isActive = () => listeners.has(onBar);
        return {
          isActive,
          unsubscribe: () => void listeners.delete(onBar),
        } as InternalLiveBarSubscription;
      },
    },
  });
  const stream = (live: MarketBar, isFinal = true) =>
    listeners.forEach((onBar) => onBar({ bar: live, isFinal } as LiveBarEvent));
  async function readAt(time: string, barSize = '1 min') {
    vi.setSystemTime(instant(time));
    return (await feed.getBars({ ...request, barSize })).map(({ date }) => etHhmm(date));
  }
  return { feed, history, cache, listeners, stream, readAt };
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

test('a bar still forming in the history is withheld and merged with the live bar', async () => {
  const { feed, history, stream, readAt } = openFeed();
  history.mockReturnValue([bar('09:29'), bar('09:30'), bar('09:31', [10, 15, 9, 11, 500])]);
  await readAt('09:31:40');
  expect(await readAt('09:32:00')).toEqual(['09:30']);

  const closed: MarketBar[] = [];
  feed.on('closed-bar', (event) => closed.push(event.bar));
  stream(bar('09:31'), false);
  stream(bar('09:31', [11, 12, 8, 12, 40]));
  stream(bar('09:31', [11, 12, 8, 12, 40]));
  expect(closed).toEqual([bar('09:31', [10, 15, 8, 12, 500])]);
});

test('history is retried until it has bars, and reloaded after a gap in the live bars', async () => {
  const { history, stream, readAt } = openFeed();
  await readAt('10:00:10');
  stream(bar('10:00'));
  history.mockReturnValue([bar('09:59')]);
  expect(await readAt('10:01:00')).toEqual(['10:00']);
  expect(await readAt('10:01:10')).toEqual(['09:59', '10:00']);

  history.mockReturnValue([bar('10:10')]);
  stream(bar('10:06'));
  expect(await readAt('10:07:00')).toEqual(['09:59', '10:00', '10:06']);
  stream(bar('10:13'));
  expect(await readAt('10:14:00')).toEqual(['09:59', '10:00', '10:06', '10:10', '10:13']);
});

test('there are no bars while a hole can’t be filled', async () => {
  const { history, stream, readAt } = openFeed();
  history.mockReturnValue([bar('09:59')]);
  await readAt('10:00:10');
  vi.setSystemTime(instant('13:01:00'));
  stream(bar('13:00'));
  history.mockReturnValue([]);
  expect(await readAt('13:01:01')).toEqual([]);
  history.mockReturnValue([bar('12:59')]);
  expect(await readAt('13:01:30')).toEqual([]);
  expect(await readAt('13:02:05')).toEqual(['09:59', '12:59', '13:00']);
});

test('there are no bars while the source refuses those of today, but has older ones', async () => {
  const { history, cache, stream, readAt } = openFeed();
  const friday = { ...bar('15:59'), date: '2026-02-27T20:59:00.000Z' };
  history.mockReturnValue([friday]);
  cache.missingDates = cache.unresolvedDates = ['2026-02-26', '2026-03-02'];
  await expect(readAt('11:00:10')).rejects.toThrow();
  stream(bar('11:00'));
  await expect(readAt('11:01:00')).rejects.toThrow('Some days are missing.');
  history.mockReturnValue([friday, bar('10:59')]);
  cache.missingDates = cache.unresolvedDates = ['2026-02-26'];
  expect(await readAt('11:01:15')).toEqual(['15:59', '10:59', '11:00']);
});

test('history begins after the days that the source no longer keeps', async () => {
  const { history, cache, readAt } = openFeed();
  history.mockReturnValue([{ ...bar('15:59'), date: '2026-02-27T20:59:00.000Z' }, bar('10:59')]);
  cache.missingDates = ['2026-02-26', '2026-02-28'];
  cache.unresolvedDates = ['2026-02-26'];
  expect(await readAt('11:00:10')).toEqual(['10:59']);
});

test('a day without trades doesn’t keep the others back', async () => {
  const { history, cache, readAt } = openFeed();
  history.mockReturnValue([{ ...bar('15:59'), date: '2026-02-26T20:59:00.000Z' }, bar('10:59')]);
  cache.missingDates = cache.unresolvedDates = cache.lostDates = ['2026-02-27'];
  expect(await readAt('11:00:10')).toEqual(['15:59', '10:59']);
});

test('there are no bars while only the stream works, and the history’s failure is the reason', async () => {
  const { history, stream, readAt } = openFeed();
  history.mockImplementation(() => {
    throw new Error('Too many requests.');
  });
  await expect(readAt('10:00:10')).rejects.toThrow('Too many requests.');
  stream(bar('10:00'));
  await expect(readAt('10:01:00')).rejects.toThrow('Too many requests.');
  history.mockReturnValue([bar('09:59')]);
  expect(await readAt('10:01:10')).toEqual(['09:59', '10:00']);
});

test('there are no bars while those before a split are in its old prices', async () => {
  const { history, stream, readAt } = openFeed();
  const yesterday = (price: number): MarketBar => ({
    ...bar('15:59', [price, price, price, price, 1]),
    date: '2026-02-27T20:59:00.000Z',
  });
  history.mockReturnValue([yesterday(200)]);
  await readAt('09:30:10');
  stream({ ...bar('09:30', [20, 20, 20, 20, 1]), prevClose: 20 });
  expect(await readAt('09:31:00')).toEqual([]);
  history.mockReturnValue([yesterday(20)]);
  expect(await readAt('09:32:10')).toEqual(['15:59', '09:30']);
});

test('missing history is loaded at once after the clock was set back', async () => {
  const { history, readAt } = openFeed();
  expect(await readAt('11:00:10')).toEqual([]);
  history.mockReturnValue([bar('09:59')]);
  expect(await readAt('10:00:10')).toEqual(['09:59']);
});

test('a bar without a later trade closes once its time is over', async () => {
  const { stream, readAt } = openFeed();
  await readAt('10:00:10');
  stream(bar('10:00'), false);
  expect(await readAt('10:01:05')).toEqual([]);
  expect(await readAt('10:01:10')).toEqual(['10:00']);
});

test('a bar whose end was slept through is read from history', async () => {
  const { history, stream, readAt } = openFeed();
  history.mockReturnValue([bar('09:59')]);
  await readAt('10:00:10');
  stream(bar('10:00', [1, 2, 1, 2, 1]), false);
  history.mockReturnValue([bar('10:00', [1, 9, 1, 8, 50]), bar('10:01')]);
  expect(await readAt('10:02:10')).toEqual(['09:59', '10:00', '10:01']);
});

test('while the stream is silent, bars come from history', async () => {
  const { history, stream, readAt } = openFeed();
  history.mockReturnValue([bar('15:49')]);
  await readAt('15:50:10');
  stream(bar('15:50'));
  for (const now of ['15:51', '15:52', '15:53'])
    expect(await readAt(now)).toEqual(['15:49', '15:50']);
  for (const [minute, now] of [
    ['15:52', '15:53:30'],
    ['15:55', '15:57:00'],
  ] as const) {
    history.mockReturnValue([bar(minute)]);
    expect((await readAt(now)).at(-1)).toBe(minute);
  }
});

test('a bar that the history has while the stream is silent isn’t closed without its end', async () => {
  const { history, stream, readAt } = openFeed();
  history.mockReturnValue([bar('09:45')]);
  await readAt('10:11:00', '15 mins');
  stream(bar('10:00'), false);
  history.mockReturnValue([bar('10:00')]);
  for (const now of ['10:12', '10:13', '10:14', '10:14:30', '10:15:30', '10:16:30', '10:17:30'])
    expect(await readAt(now, '15 mins')).toEqual(['09:45']);
  expect(await readAt('10:17:40', '15 mins')).toEqual(['09:45', '10:00']);
});

test('a lost subscription is renewed, and removing a feed unsubscribes it', async () => {
  const { feed, listeners, readAt } = openFeed();
  await readAt('10:00');
  listeners.clear();
  await readAt('10:00');
  expect(listeners.size).toBe(1);

  const loading = feed.getBars({ ...request, symbol: 'AAPL' });
  feed.syncDeployments([]);
  await loading;
  expect(listeners.size).toBe(0);
});
