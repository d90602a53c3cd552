/*
 * Follows live prices from a provider's event to a row of the list. The first tests apply single
 * updates to a row and check its closes, changes, volumes and session summary. The next ones cover
 * the move against recent prices and the reading of bars and ticks. The last runs the queue on
 * fake timers, where updates wait for a shared flush.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import { createDesk, type PriceSample } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import type { QuoteUpdate, WatchlistItem } from '../types';
import { applyQuoteUpdate } from './apply-quote-update';
import { readLiveBar, readLiveTick } from './live-updates';
import { createQuoteQueue } from './quote-queue';
import { recordPrice } from './recent-prices';

/** A Monday. New York is five hours behind UTC. */
const morning = Date.parse('2026-01-05T15:00:00Z');
/**
 * 17:00 in New York, an hour after the close.
 */
const evening = Date.parse('2026-01-05T22:00:00Z');

/**
 * Builds a complete update from the fields that a case is about. `marketData` is taken out first
 * and merged field by field, since spreading it with the rest would replace all of its defaults.
 */
function makeUpdate({
  marketData,
  ...update
}: Partial<Omit<QuoteUpdate, 'marketData'>> & {
  marketData?: Partial<QuoteUpdate['marketData']>;
} = {}): QuoteUpdate {
  return {
    symbol: 'SPY',
    price: 101,
    isoDate: '2026-01-05T15:00:00.000Z',
    volume: null,
    candidatePrevClose: null,
    realtimeSource: 'tick',
    ...update,
    marketData: {
      provider: 'yf',
      dataMode: 'realtime',
      dataDelay: 0,
      quoteChange: null,
      quoteChangePercent: null,
      afterHoursChange: null,
      afterHoursChangePercent: null,
      regularMarketPrice: null,
      marketHours: null,
      dayVolume: null,
      ...marketData,
    },
  };
}

/**
 * Each call gets a new map of recent prices, so no case sees those of another.
 */
const apply = (update: QuoteUpdate, known: Partial<WatchlistItem> = {}, now = morning) =>
  applyQuoteUpdate(new Map(), createWatchlistItem('SPY', known), update, now);

/**
 * A close of 100 after one of 98: a change of 2, or about 2.04%.
 */
const lastSession = {
  regularSessionPrice: 100,
  regularSessionPreviousClose: 98,
  regularSessionChange: 2,
  regularSessionChangePercent: (2 / 98) * 100,
};

describe('applyQuoteUpdate', () => {
  // Each case gives the update, what the row knew before, and the fields expected afterwards;
  // other fields aren't compared. In the first, the reported close of 100 wins over the row's 50,
  // so 99 is a change of -1. In the second, 101.5 less the change of 1.5 gives the close of 100.
  test.each<[string, Parameters<typeof makeUpdate>[0], Partial<WatchlistItem>, object]>([
    [
      'measures the change from the reported close',
      { price: 99, candidatePrevClose: 100 },
      { previousClose: 50 },
      { previousClose: 100, previousCloseDate: '2026-01-05', change: -1, changePercent: -1 },
    ],
    [
      'derives the close from the reported change',
      { price: 101.5, marketData: { quoteChange: 1.5 } },
      {},
      { previousClose: 100, previousCloseDate: '2026-01-05', change: 1.5, changePercent: 1.5 },
    ],
    [
      'measures the change from the row’s previous close if none is reported',
      { price: 99 },
      { previousClose: 100, previousCloseDate: '2026-01-02' },
      { previousClose: 100, previousCloseDate: '2026-01-02', change: -1, changePercent: -1 },
    ],
    [
      'knows that the close of an earlier day’s last price is outdated',
      { isoDate: '2026-01-02T22:00:00.000Z', candidatePrevClose: 100 },
      {},
      { previousClose: 100, previousCloseDate: '2026-01-02' },
    ],
    ['has no change without a close', {}, {}, { change: null, changePercent: null }],
    [
      "keeps the day's volume after the close",
      { isoDate: '2026-01-05T22:00:00.000Z' },
      { dayVolume: 900, lastUpdate: '2026-01-05T20:59:00.000Z' },
      { dayVolume: 900 },
    ],
    [
      "drops yesterday's volume",
      { isoDate: '2026-01-06T12:00:00.000Z' },
      { dayVolume: 900, lastUpdate: '2026-01-05T22:00:00.000Z' },
      { dayVolume: null },
    ],
    [
      'keeps the volume on a tick',
      {},
      { volume: 700 },
      { volume: 700, marketHours: 'regular', status: 'streaming', marketDataProvider: 'yf' },
    ],
  ])('%s', (_case, update, known, expected) => {
    expect(apply(makeUpdate(update), known)).toMatchObject(expected);
  });

  // The row's change stays that of the regular session, 100 - 98 = 2, although the last price is
  // 101. The after-hours change of 1 is measured from the new close: 1 / 100 is 1%.
  it('summarizes the regular session from an after-hours quote', () => {
    const quote = { marketHours: 'post', regularMarketPrice: 100, afterHoursChange: 1 };
    const update = makeUpdate({ candidatePrevClose: 98, marketData: quote });
    expect(apply(update, {}, evening)).toMatchObject({
      ...lastSession,
      regularSessionDate: '2026-01-05',
      lastPrice: 101,
      change: 2,
      changePercent: (2 / 98) * 100,
      afterHoursChange: 1,
      afterHoursChangePercent: 1,
    });
  });

  // Before the open, the reported previous close and the regular price are both Friday's 100.
  // Friday's own change needs the 98 before it, which only the row still has, so a row without a
  // summary gets none. The row's change is 101 - 100 = 1.
  it('keeps the last session’s summary in the premarket, when quotes report only its close', () => {
    const quote = { marketHours: 'pre', regularMarketPrice: 100, afterHoursChange: 1 };
    const update = makeUpdate({ candidatePrevClose: 100, marketData: quote });
    const known = { ...lastSession, regularSessionDate: '2026-01-02' };
    expect(apply(update, known)).toMatchObject({ ...known, previousClose: 100, change: 1 });
    expect(apply(update)).toMatchObject({ regularSessionPrice: null, change: 1 });
  });

  it.each([
    // A ten-for-one split, and a dividend of 20 cents.
    ['after a split', 10, { regularSessionPrice: 10, regularSessionPreviousClose: 9.8 }],
    ['after a dividend', 99.8, { regularSessionPrice: 99.8, regularSessionPreviousClose: 97.804 }],
    ['unless only rounding differs', 100.01, lastSession],
  ])('rescales the last session in the premarket %s', (_case, close, expected) => {
    // The summary is scaled by the new close over the old one. The split gives 10 / 100, so 98
    // becomes 9.8; the dividend gives 99.8 / 100, so 98 becomes 97.804. A close of 100.01 is near
    // enough to 100 to leave the summary alone.
    const known = { ...lastSession, regularSessionDate: '2026-01-02', previousClose: 98 };
    const quote = { marketHours: 'pre', quoteChange: 0.5 };
    const update = makeUpdate({ price: close + 0.5, candidatePrevClose: close, marketData: quote });
    const row = apply(update, known);
    expect(row).toMatchObject({ previousClose: close, change: 0.5 });
    expect(row.regularSessionPreviousClose).toBeCloseTo(expected.regularSessionPreviousClose);
    expect(row.regularSessionPrice).toBe(expected.regularSessionPrice);
    // Both closes are scaled by the same factor, which leaves the percentage as it was.
    expect(row.regularSessionChangePercent).toBe(lastSession.regularSessionChangePercent);
  });

  // Here 100.01 is reported beside a previous close of 100. Taking the cent for a new session
  // would replace Friday's change of 2.
  it('keeps the last session’s change in the premarket, though its close is off by a cent', () => {
    const quote = { marketHours: 'pre', regularMarketPrice: 100.01, afterHoursChange: 1 };
    const update = makeUpdate({ candidatePrevClose: 100, marketData: quote });
    const known = { ...lastSession, regularSessionDate: '2026-01-02' };
    expect(apply(update, known)).toMatchObject(known);
  });

  // A close derived from a change inherits its imprecision, and would flicker from quote to quote.
  // 400.33 - 1.7200012 comes out as 398.61. 90,123.45 - 1.2382812 is about 90,122.2117, so the
  // known 90,122.21 stays, while a change of 1.3 is 6 cents off and replaces it.
  it('keeps the previous close when only its last digits differ', () => {
    const closeAfter = (price: number, change: number, previousClose: number | null) =>
      apply(makeUpdate({ price, marketData: { quoteChange: change } }), { previousClose })
        .previousClose;
    const first = closeAfter(400.33, 1.7200012, null);
    expect(first).toBe(398.61);
    expect(closeAfter(90_123.45, 1.2382812, 90_122.21)).toBe(90_122.21);
    expect(closeAfter(90_123.45, 1.3, 90_122.21)).toBe(90_122.15);
  });

  // On Monday morning, Friday's session is the last completed one. A summary dated Thursday is a
  // session behind and is cleared as a whole, its date included.
  it('keeps only the last session’s summary in regular hours', () => {
    const known = { ...lastSession, afterHoursChange: 1, afterHoursChangePercent: 1 };
    const update = makeUpdate({ marketData: { marketHours: 'regular' } });
    const ofFriday = { ...known, regularSessionDate: '2026-01-02' };
    expect(apply(update, ofFriday)).toMatchObject({ ...lastSession, afterHoursChange: null });
    const ofThursday = { ...known, regularSessionDate: '2026-01-01' };
    expect(apply(update, ofThursday)).toMatchObject({
      regularSessionPrice: null,
      regularSessionChange: null,
      regularSessionDate: null,
    });
  });

  // Neither quote reports an after-hours change. Another quote of the same evening keeps the
  // row's, but the premarket starts afresh.
  it('drops the after-hours change when the premarket begins', () => {
    const known = { marketHours: 'post', afterHoursChange: 1, afterHoursChangePercent: 1 };
    const update = makeUpdate({ marketData: { marketHours: 'pre' } });
    expect(apply(update, known)).toMatchObject({
      afterHoursChange: null,
      afterHoursChangePercent: null,
    });
    // The row is still in the after-hours session that its change belongs to.
    const later = makeUpdate({ marketData: { marketHours: 'post' } });
    expect(apply(later, known, evening)).toMatchObject({ afterHoursChange: 1 });
  });

  // The snapshot is one second older than the row. `toBe` checks that the very same row comes
  // back, and the empty map that neither price was recorded for later moves.
  it('ignores an invalid price, and a snapshot older than the row', () => {
    const recentPrices = new Map<string, PriceSample[]>();
    const item = createWatchlistItem('SPY', { lastUpdate: '2026-01-05T15:00:01.000Z' });
    const snapshot = makeUpdate({ realtimeSource: 'snapshot' });
    expect(applyQuoteUpdate(recentPrices, item, snapshot)).toBe(item);
    expect(applyQuoteUpdate(recentPrices, item, makeUpdate({ price: NaN }))).toBe(item);
    expect(recentPrices.size).toBe(0);
  });
});

// The base is the newest price that is old enough. At 2.5 seconds that is the 10 from second 0, so
// 14 gives 4. At 3.2 seconds it is the 11 from second 1, as the 12 is only 1.7 seconds old, so 15
// gives 4 again.
it('measures a price move from a price at least two seconds older', () => {
  const recentPrices = new Map<string, PriceSample[]>();
  const record = (seconds: number, price: number) =>
    recordPrice(recentPrices, 'SPY', { timestamp: morning + seconds * 1000, price });
  expect([record(0, 10), record(1, 11), record(1.5, 12)]).toEqual([null, null, null]);
  expect(record(2.5, 14)).toBe(4);
  expect(record(3.2, 15)).toBe(4);
  // Older than six minutes.
  expect(record(400, 20)).toBeNull();
  // A sample without a valid time is neither measured nor kept, so just the one from second 400
  // remains.
  expect(recordPrice(recentPrices, 'SPY', { timestamp: NaN, price: 1 })).toBeNull();
  expect(recentPrices.get('SPY')).toHaveLength(1);
});

describe('live bars and ticks', () => {
  const source = { provider: 'yf', providerLabel: 'YF', dataMode: 'realtime', dataDelay: 0 };
  const prices = { open: 1, high: 3, low: 1, close: 2, volume: 5 };
  const bar = { date: '2026-01-05T15:00:00.000Z', ...prices };
  // The same event serves as a bar and, with a tick added, as a tick.
  const event = { symbol: 'SPY', barSize: '1 min', ...source, bar } as LiveBarEvent;

  // The seconds count from the start of a one-minute bar. An ended bar is dated a millisecond
  // before the next one starts, so that it stays within its own minute.
  test.each([
    ['now while it is current', 30, '2026-01-05T15:00:30.000Z'],
    ['at its end once it is over', 75, '2026-01-05T15:00:59.999Z'],
    ['at its start if that is in the future', -5, '2026-01-05T15:00:00.000Z'],
  ])('a bar is dated %s', (_case, seconds, isoDate) => {
    const update = readLiveBar(event, morning + seconds * 1000);
    expect(update).toMatchObject({ isoDate, price: 2, volume: 5, realtimeSource: 'bar' });
  });

  it('a bar or tick without a price is ignored', () => {
    expect(readLiveBar({ ...event, bar: { ...bar, close: NaN } })).toBeNull();
    const tick = { date: bar.date, close: null } as unknown as LiveTickEvent['tick'];
    expect(readLiveTick({ ...event, aggregateBar: true, tick })).toBeNull();
  });
});

describe('createQuoteQueue', () => {
  beforeEach(() => {
    vi.useFakeTimers({ now: morning });
    vi.stubGlobal('window', { innerWidth: 1440 });
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  // The first price is applied at once, as nothing was flushed before. The nine that follow take
  // 90 ms, and with the last 35 ms the wait of 125 ms is over, so they arrive as one change with
  // the price of 10.
  it('applies the newest price of each symbol eight times a second, and leaves other rows alone', () => {
    const desk = createDesk();
    const queue = createQuoteQueue(desk);
    const changes: (number | null | undefined)[] = [];
    desk.list.subscribe(() => changes.push(desk.list.get().items.get('SPY')?.lastPrice));
    const other = desk.list.get().items.get('QQQ');

    queue.add(makeUpdate({ price: 1 }));
    vi.advanceTimersByTime(0);
    // The system clock is set back meanwhile.
    vi.setSystemTime(morning - 3_600_000);
    // These updates carry the same time, and an equal time isn't older, so the one added last
    // wins.
    for (let price = 2; price <= 10; price += 1) {
      queue.add(makeUpdate({ price }));
      vi.advanceTimersByTime(10);
    }
    // A symbol without a row waits with the others and has no effect when they are applied.
    queue.add(makeUpdate({ symbol: 'UNWATCHED' }));
    expect(changes).toEqual([1]);
    vi.advanceTimersByTime(35);
    expect(changes).toEqual([1, 10]);
    // Compared by identity: a row without an update is returned as it is, not copied.
    expect(desk.list.get().items.get('QQQ')).toBe(other);

    // This price waits for the next flush. Stopping cancels the timer, so it is still missing long
    // after those 125 ms.
    queue.add(makeUpdate({ price: 11 }));
    queue.stop();
    vi.advanceTimersByTime(1000);
    expect(changes).toEqual([1, 10]);
  });
});
