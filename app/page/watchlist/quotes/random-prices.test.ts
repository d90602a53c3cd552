/**
 * Random trades from the lines that a provider's script prints, through the server, to the rows and
 * to the bars that strategies read. Beside them, the same figures are calculated from the trades.
 */
import fc from 'fast-check';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import type { MarketBar } from '../../../shared/market-bars';
import { correctBars } from '../bars/correct-bars';
import { createDesk, type Desk } from '../desk/desk';
import { createWatchlistItem } from '../list/items';
import { applyLiveBar, applyLivePrice } from '../strategies/live-series';
import type { StrategySeries, WatchlistItem } from '../types';
import { readLiveBar, readLiveTick } from './live-updates';
import { createQuoteQueue } from './quote-queue';

/** The server's own types need those of Node, which the page does without. */
interface StreamManager {
  subscribeSocketToLiveBars(page: { id: string }, bars: { symbol: string; barSize: string }): void;
  refreshConfig(): void;
  shutdown(): void;
}
type ManagerConstructor = new (options: object) => StreamManager;
/**
 * Typed as a plain string rather than a literal, so that TypeScript doesn't resolve the module and
 * check the server's code with the page's types. The import is untyped as a result, hence the cast
 * below.
 */
const managerPath: string = '../../../market_data/stream-manager/stream-manager';
const { MarketDataStreamManager } = (await import(managerPath)) as {
  MarketDataStreamManager: ManagerConstructor;
};

type Id = 'ib' | 'yf';
type Line = Record<string, unknown>;
interface Trade {
  time: number;
  price: number;
  volume: number;
}

/** A Monday in winter. */
const at = (easternTime: string) => Date.parse(`2026-03-02T${easternTime}-05:00`);
const [premarket, open, close] = [at('04:00'), at('09:30'), at('16:00')];
const toIso = (time: number) => new Date(time).toISOString();
const cents = (price: number) => Math.round(price * 100) / 100;

interface Day {
  start: number;
  /** Of the last session, as adjusted for this morning's dividend or split. */
  previousClose: number;
  /**
   * In order of time, at least 20 ms apart.
   */
  trades: Trade[];
  /** Whether Yahoo sends a quote of each trade, or leaves it to the next one. */
  quoted: boolean[];
  /** How long after their end the 5-second bars arrive. */
  barDelay: number;
  firstProvider: Id;
  /** The trades after which the provider changes. */
  changes: number[];
  /**
   * The sizes that others subscribe to, besides the one-minute bars of the rows.
   */
  barSizes: string[];
}

/**
 * The close that the row has stored. A day with another previous close acts as one after a
 * dividend (98.7) or a split (10).
 */
const UNADJUSTED_CLOSE = 100;

/**
 * Generates waits and moves instead of trades, so that a failing day can be shortened and still be
 * in order. The days start just before the open, within the session or just before the close, so
 * many cross from one session into the next. Short waits put several trades into one flush; long
 * ones leave 5-second windows empty.
 */
const days = fc
  .record({
    start: fc.constantFrom(at('09:25'), at('11:14'), at('15:55')),
    previousClose: fc.constantFrom<number>(UNADJUSTED_CLOSE, 98.7, 10),
    steps: fc.array(
      fc.record({
        wait: fc.oneof(fc.integer({ min: 20, max: 900 }), fc.integer({ min: 900, max: 20_000 })),
        move: fc.integer({ min: -30, max: 30 }),
        volume: fc.integer({ min: 1, max: 900 }),
        isQuoted: fc.boolean(),
      }),
      { minLength: 20, maxLength: 120 },
    ),
    barDelay: fc.integer({ min: 50, max: 2500 }),
    firstProvider: fc.constantFrom<Id>('ib', 'yf'),
    changes: fc.uniqueArray(fc.integer({ min: 3, max: 100 }), { maxLength: 3 }),
    barSizes: fc.subarray(['5 mins', '1 hour', '1 day']),
  })
  .map(({ steps, ...day }): Day => {
    let [time, price] = [day.start, day.previousClose];
    const trades = steps.map(({ wait, move, volume }) => {
      time += wait;
      // A move is in ten-thousandths of the previous close: 30 is 0.30 at a close of 100, and 0.03
      // at 10. The price doesn't fall below 1.
      price = cents(Math.max(1, price + (move / 10_000) * day.previousClose));
      return { time, price, volume };
    });
    return { ...day, trades, quoted: steps.map(({ isQuoted }) => isQuoted) };
  });

/** The bars of the trades, as the market would report them. */
function aggregate(trades: readonly Trade[], barSize: string): MarketBar[] {
  // A day has the 390 minutes from 9:30 to 16:00.
  const minutes = { '1 min': 1, '5 mins': 5, '1 hour': 60, '1 day': 390 }[barSize]!;
  const bars = new Map<number, MarketBar>();
  for (const { time, price, volume } of trades) {
    // The daily bar counts the regular session alone, unlike the smaller sizes.
    if (barSize === '1 day' && (time < open || time >= close)) continue;
    // Finds the latest session start that isn't after the trade, as bars are counted from there
    // and not from the full hour. A trade at 11:14 is 104 minutes after the open, so its hourly
    // bar starts 44 minutes earlier, at 10:30.
    const session = [close, open, premarket].find((start) => time >= start)!;
    const start = time - ((time - session) % (minutes * 60_000));
    const bar = bars.get(start);
    // Setting a known key again keeps its place in the map, so the bars stay in order of time.
    bars.set(start, {
      date: toIso(start),
      open: bar?.open ?? price,
      high: Math.max(bar?.high ?? price, price),
      low: Math.min(bar?.low ?? price, price),
      close: price,
      volume: (bar?.volume ?? 0) + volume,
    });
  }
  return [...bars.values()];
}

/** The lines of both scripts. Returns the newest trade that they have reported. */
function createFeed({ trades, quoted, previousClose }: Day, send: (id: Id, line: Line) => void) {
  let provider: Id;
  let hasBars = false;
  let isFirst = true;
  // The volume traded since the last tick, which the next one has to report.
  let unreported = 0;
  let reported: (Trade & { change: number }) | undefined;

  // The hours follow the fake clock at the time of sending, not the time of the trade, so a late
  // 5-second bar can already carry those of the next session.
  function describeSession(price: number): Line {
    const now = Date.now();
    const marketHours = now < open ? 'pre' : now < close ? 'regular' : 'post';
    // Days start at 15:55 at the latest and the first wait is at most 20 seconds, so there is a
    // trade before the close.
    const lastRegular = trades.findLast(({ time }) => time < close)!.price;
    const base = marketHours === 'pre' ? previousClose : lastRegular;
    const change = cents(price - base);
    const afterHours = {
      regularMarketPrice: base,
      afterHoursChange: change,
      afterHoursChangePercent: (change / base) * 100,
    };
    const ofDay = cents(price - previousClose);
    const known = { marketHours, prevClose: previousClose };
    // The two providers describe the same price differently. `ib` sends no change of the day, just
    // the previous close and, outside regular hours, the move since the last regular price. `yf`
    // sends the day's change until the close and the after-hours figures from then on.
    if (provider === 'ib') return { ...known, ...(marketHours !== 'regular' && afterHours) };
    return marketHours === 'post'
      ? { ...known, ...afterHours }
      : { ...known, change: ofDay, changePercent: (ofDay / previousClose) * 100 };
  }

  function sendTick(trade: Trade, volume: number, aggregateBar: boolean): void {
    const { time, price } = trade;
    // After the close, the day's change is that of the regular session.
    const ofDay = Date.now() < close ? price : trades.findLast((one) => one.time < close)!.price;
    reported = { ...trade, change: ofDay - previousClose };
    // Spreading `false` adds nothing, so a plain tick has no open, high, low or close.
    const prices = aggregateBar && { open: price, high: price, low: price, close: price };
    const tick = { type: 'tick', date: toIso(time), last_price: price, volume };
    send(provider, { ...tick, ...prices, aggregateBar, ...describeSession(price) });
  }

  return {
    getReported: () => reported,
    // A new stream begins with the last trade as a plain price with a volume of 0, and forgets
    // what the other one hadn't reported yet.
    start(id: Id, last: Trade | undefined) {
      provider = id;
      [hasBars, isFirst, unreported] = [false, true, 0];
      if (!last) return;
      sendTick(last, 0, false);
      isFirst = false;
    },
    trade(index: number) {
      const trade = trades[index]!;
      unreported += trade.volume;
      // An unquoted trade leaves its volume to the next quote: after 5 unquoted and 7 quoted, the
      // tick reports 12.
      if (provider === 'yf' && !quoted[index]) return;
      // The first tick of a stream is a plain price. So are those of `ib` once its 5-second bars
      // arrive, as these contain the same trades and volume would be counted twice.
      sendTick(trade, isFirst ? 0 : unreported, !isFirst && !(provider === 'ib' && hasBars));
      [isFirst, unreported] = [false, 0];
    },
    endFiveSeconds(start: number) {
      if (provider !== 'ib') return;
      const within = trades.filter(({ time }) => time >= start && time < start + 5000);
      // The windows start on multiples of five seconds and so lie within one minute, which makes
      // this a single bar, or none if nothing was traded.
      const [bar] = aggregate(within, '1 min');
      if (bar && hasBars) {
        send('ib', { type: 'bar', ...bar, date: toIso(start), ...describeSession(bar.close) });
      }
      // The first window only switches to bars, as its trades were already sent as ticks.
      hasBars = true;
    },
  };
}

/** Returns the row after each trade, and the bars at the end. */
function play(day: Day, barSizes: readonly string[]) {
  vi.setSystemTime(day.start);
  const desk: Desk = createDesk();
  // The row as Friday left it, before any dividend or split. On adjusted days its closes no longer
  // fit the quotes.
  const known = {
    regularSessionPrice: UNADJUSTED_CLOSE,
    regularSessionPreviousClose: 98,
    regularSessionChange: 2,
    regularSessionChangePercent: (2 / 98) * 100,
    regularSessionDate: '2026-02-27',
  };
  desk.list.set({ symbols: ['SPY'], items: new Map([['SPY', createWatchlistItem('SPY', known)]]) });
  const series: StrategySeries = { bars: [], history: 'loaded', error: null };
  const bySize = Object.fromEntries(barSizes.map((barSize) => [barSize, series]));
  desk.strategies.set({ strategyBars: { SPY: bySize } });
  const queue = createQuoteQueue(desk);

  // Stands in for the page: each event that the server emits goes to the queue for the row, and to
  // the series that strategies read. A tick marked `aggregateBar` changes just the row.
  const receive = (name: string, event: LiveBarEvent & LiveTickEvent) => {
    if (name === 'live-bar') {
      queue.add(readLiveBar(event));
      desk.strategies.set((state) => applyLiveBar(state, event));
    } else if (name === 'live-tick') {
      queue.add(readLiveTick(event));
      if (!event.aggregateBar) desk.strategies.set((state) => applyLivePrice(state, event));
    }
  };
  // Read by the router below at each selection, so that a change takes effect when the manager
  // refreshes.
  let provider = day.firstProvider;
  const handlers: Partial<Record<Id, { onMessage: (line: Line) => void }>> = {};
  const createProvider = (id: Id) => ({
    id,
    label: id,
    dataMode: 'realtime',
    dataDelay: 0,
    // Starts no script. It keeps the handlers, through which the feed passes its lines as if a
    // script had printed them.
    createRealtimeStream(ofStream: { onMessage: (line: Line) => void }) {
      handlers[id] = ofStream;
      const nothing = () => undefined;
      return {
        isRunning: () => true,
        start: nothing,
        subscribe: nothing,
        unsubscribe: nothing,
        stop: nothing,
      };
    },
  });
  const providers = { ib: createProvider('ib'), yf: createProvider('yf') };
  const manager = new MarketDataStreamManager({
    io: { to: () => ({ emit: receive }) },
    router: {
      selectRealtimeProvider: () => ({
        provider: providers[provider],
        chain: [provider],
        errors: [],
      }),
    },
    onConnectionError: () => undefined,
    onConnectionClear: () => undefined,
    onMarketPrice: () => undefined,
  });
  for (const barSize of barSizes) {
    manager.subscribeSocketToLiveBars({ id: 'page' }, { symbol: 'SPY', barSize });
  }
  const feed = createFeed(day, (id, line) => handlers[id]!.onMessage({ symbol: 'SPY', ...line }));
  feed.start(provider, undefined);

  // Leaves time for the 5-second bar of the last trade, which arrives up to 2.5 seconds after its
  // window.
  const end = day.trades.at(-1)!.time + 10_000;
  const steps = day.trades.map(({ time }, index) => ({
    time: time + 10,
    run: () => feed.trade(index),
  }));
  for (let start = day.start; start < end; start += 5000) {
    steps.push({ time: start + 5000 + day.barDelay, run: () => feed.endFiveSeconds(start) });
  }
  for (const index of day.changes) {
    const trade = day.trades[index];
    // The indexes are generated apart from the trades and may lie beyond the last one.
    if (!trade) continue;
    const change = () => {
      provider = provider === 'ib' ? 'yf' : 'ib';
      // The manager has to open the other stream before the feed sends its first line there.
      manager.refreshConfig();
      feed.start(provider, trade);
    };
    // One millisecond after the trade was sent, and before the next one, which follows at least 20
    // ms later.
    steps.push({ time: trade.time + 11, run: change });
  }
  steps.sort((first, second) => first.time - second.time);

  const rows: WatchlistItem[] = [];
  for (const [index, { time, run }] of steps.entries()) {
    vi.advanceTimersByTime(Math.max(0, time - Date.now()));
    run();
    // The queue flushes within 125 ms, so the row is checked after 130, and only if no other step
    // falls in between.
    const isShown = (steps[index + 1]?.time ?? Infinity) > time + 130;
    const reported = feed.getReported();
    if (!isShown || !reported) continue;
    vi.advanceTimersByTime(130);
    const row = desk.list.get().items.get('SPY')!;
    // The difference from the last price checks the row's previous close, which must be the
    // adjusted one.
    expect([row.lastPrice, row.lastPrice! - row.previousClose!]).toEqual([
      reported.price,
      expect.closeTo(reported.price - day.previousClose, 4),
    ]);
    // After the close these stay those of the regular session, while the last price moves on.
    expect(row.change).toBeCloseTo(reported.change, 4);
    expect(row.changePercent).toBeCloseTo((reported.change / day.previousClose) * 100, 4);
    const minute = desk.strategies.get().strategyBars['SPY']!['1 min']!.bars.at(-1);
    // There may be no minute bar yet when just plain prices have arrived.
    expect(minute?.close ?? reported.price).toBe(reported.price);
    rows.push(row);
  }
  manager.shutdown();
  queue.stop();
  return { rows, series: desk.strategies.get().strategyBars['SPY']! };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockReturnValue();
  vi.stubGlobal('window', { innerWidth: 1440 });
  vi.stubEnv('MARKET_DATA_LIVE_TICK_EMIT_INTERVAL_MS', '0');
  vi.stubEnv('MARKET_DATA_AGGREGATE_BAR_EMIT_INTERVAL_MS', '0');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

test('rows and bars show what was traded, whoever provides it and whoever else listens', () => {
  const check = (day: Day) => {
    const { rows, series } = play(day, ['1 min', ...day.barSizes]);
    // The same day without the other sizes must give equal rows, or a row would depend on which
    // charts happen to be open.
    expect(play(day, ['1 min']).rows).toEqual(rows);
    for (const [barSize, { bars }] of Object.entries(series)) {
      // The provider's own bars, which are fetched every minute.
      const traded = aggregate(day.trades, barSize);
      const corrected = correctBars(bars, traded).map(
        ({ date, open, high, low, close, volume }) => {
          // Keeps just the fields that `aggregate` calculates, as the comparison is exact.
          return { date, open, high, low, close, volume };
        },
      );
      // The newest bar is left out: the last trades may be unquoted, and no later quote reports
      // them.
      expect(corrected.slice(0, -1)).toEqual(traded.slice(0, -1));
    }
  };
  // The fixed seed generates the same 40 days in each run.
  fc.assert(fc.property(days, check), { seed: 52, numRuns: 40 });
});
