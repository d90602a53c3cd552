/*
 * Checks the built context from outside, through a fixture that fills in default inputs, and
 * compares its figures with the indicator functions or with numbers worked out by hand. The cases
 * cover the bars and the quote, other symbols, the daily summary, entry prices, session times and
 * the CSV table. Times are fixed instants, most of them in New York's winter time, so the results
 * don't depend on the day or place of the run.
 */
import { describe, expect, it, test } from 'vitest';
import type { BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import { sessionPhase } from '../../../shared/trading-calendar';
import { minuteBars } from '../fixtures/candles';
import { makeContext } from '../fixtures/make-context';
import { ema, rsi, vwap } from '../indicators/indicators';
import { buildStrategyContext } from './build-context';
import { barsToFeatureCsv } from './feature-table';
import { sessionTimeBucket } from './session';

/** Bars at these times in New York (winter time). Their prices follow from their index. */
function barsAt(date: string, ...times: string[]): MarketBar[] {
  // The bar at index 2 has high 12, low 3 and close 7. As each index has its own high and low, an
  // expected level shows which bar it came from.
  return times.map((time, index) => ({
    date: new Date(`${date}T${time}-05:00`).toISOString(),
    open: index,
    high: index + 10,
    low: index + 1,
    close: index + 5,
    volume: 100,
  }));
}

describe('buildStrategyContext', () => {
  it('combines the bars with the live quote', () => {
    // This is 10:45:10 in New York, later than the fixture's now of 10:44:00. The session must
    // follow the newer time, hence 75 minutes since 09:30, while `nowEt` keeps the older one.
    const update = '2026-01-05T15:45:10.000Z';
    const context = makeContext(90, {
      watchItem: {
        lastPrice: 101,
        previousClose: 100,
        lastUpdate: update,
        status: 'streaming',
        realtimeSource: 'tick',
      },
    });
    // The indicators use at most 60 bars, so the expected values have to be computed from the same
    // ones.
    const recent = minuteBars.slice(-60);
    // The VWAP skips the first 15 of the minute bars, which begin at 09:15, before the open. The
    // gap is 1 because 101 is 1% above the previous close of 100.
    expect(context).toMatchObject({
      price: 101,
      currentPrice: 101,
      close: minuteBars.at(-1)!.close,
      priorClose: 100,
      timestamp: minuteBars.at(-1)!.date,
      nowEt: '2026-01-05 10:44:00 ET',
      vwap: vwap(minuteBars.slice(15)),
      indicators: { ema50: ema(recent, 50), rsi14: rsi(recent) },
      priceLevels: { gapPercent: 1 },
      realtime: { price: 101, updatedAt: update, source: 'tick', isStreaming: true },
      session: { phase: 'intraday', timeBucket: 'morning', minutesSinceOpen: 75 },
      runtime: { maxRecentBars: 90, loadedBarSizes: ['1 min'] },
    });
  });

  it('works without bars', () => {
    // The odd spacing and capital letter check that bar sizes are normalized. 21:30 UTC is 16:30
    // in New York: 420 minutes after the open, with no close left to wait for.
    const context = makeContext(0, {
      now: '2026-01-05T21:30:00Z',
      chartBarSize: '5  Mins',
      watchItem: null,
    });
    // Collects every indicator and level, so a new field that turns up as 0 or NaN without bars
    // fails here too.
    const figures = [...Object.values(context.indicators), ...Object.values(context.priceLevels)];
    expect(figures.filter((figure) => figure !== null)).toEqual([]);
    expect([context.latestBar, context.price, context.vwap]).toEqual([null, null, null]);
    expect(context.barSeries).toEqual({ '5 mins': [], '1 min': [] });
    expect(context.timestamp).toBe('2026-01-05T21:30:00.000Z');
    expect(context.session).toMatchObject({ minutesSinceOpen: 420, minutesUntilClose: null });
    expect(context.recentBarsCsv).toBe(barsToFeatureCsv([]));
  });

  it('takes the session levels from the current day only', () => {
    // With a high of 99, yesterday's bars would show up in any maximum that took them in.
    const yesterday = barsAt('2026-01-05', '09:30:00', '15:59:00').map((bar) => ({
      ...bar,
      high: 99,
    }));
    // The times lie on the edges of the ranges. 03:59 is too early even for the premarket,
    // 09:34:59 still belongs to the first five minutes and 09:35:00 doesn't, and the same holds
    // for 09:44 and 09:45 with the first fifteen.
    const today = barsAt(
      '2026-01-06',
      '03:59:00',
      '04:00:00',
      '09:30:00',
      '09:34:59',
      '09:35:00',
      '09:44:00',
      '09:45:00',
      '20:00:00',
    );
    const { session } = makeContext(0, { signalBars: [...yesterday, ...today] });
    // The premarket has only index 1, so 11 and 2. The opening ranges start at index 2 with low 3
    // and end at index 3 (high 13) and index 5 (high 15). The session high of 17 comes from index
    // 7, so the bar at 20:00 counts.
    expect(session).toMatchObject({
      premarketHigh: 11,
      premarketLow: 2,
      openingRange5High: 13,
      openingRange15High: 15,
      openingRange5Low: 3,
      sessionHigh: 17,
      sessionLow: 3,
    });
  });

  it('includes the other symbols that strategies read', () => {
    const five = minuteBars.slice(0, 5);
    // One entry repeats the main symbol in lower case, one has an empty list for the chart's bar
    // size, and one is named by its `symbol` field instead of its key.
    const context = makeContext(90, {
      maxRecentBars: 3,
      contextSymbols: {
        aapl: { signalBars: [] },
        spy: { barSeries: { '1 min': [], '1 day': five } },
        '': { symbol: ' qqq', signalBars: five },
      },
    });
    expect(Object.keys(context.symbols)).toEqual(['AAPL', 'SPY', 'QQQ']);
    expect(context.bars).toHaveLength(3);
    // The limit of 3 keeps the newest bars, and without a quote the price is the close of the last
    // one.
    expect(context.symbols['QQQ']).toMatchObject({ price: five[4]!.close, bars: five.slice(-3) });
    // The empty one-minute list is accepted as the signal bars, so there is no price. The daily
    // summary still works, from the three daily bars that the limit leaves.
    expect(context.symbols['SPY']).toMatchObject({ price: null, daily: { barsAvailable: 3 } });
    expect(context.barsBySymbol['SPY']!['1 day']).toHaveLength(3);
  });

  it('copies orders, so that later changes on the page have no effect', () => {
    const order = { orderId: 1, status: 'Submitted' } as BrokerOrder;
    const context = makeContext(90, { openOrders: [order] });
    // Changes the page's object after the context was built. A shared reference would now read
    // 'Filled'.
    order.status = 'Filled';
    expect(context.openOrders![0]!.status).toBe('Submitted');
  });

  it('returns null without a symbol', () => {
    expect(buildStrategyContext({ symbol: '', chartBarSize: '1 min', signalBars: [] })).toBeNull();
    // '!' isn't empty, so a context is built, but no usable name remains for the list of symbols.
    expect(makeContext(5, { symbol: '!' }).symbols).toEqual({});
  });
});

describe('the daily summary', () => {
  // Of 260 days the newest 252 begin at index 260 - 252 = 8. The high of 500 at index 7 is thus
  // just outside the year, and the low of 50 at index 8 is its first day. The 90 fixture bars are
  // repeated to get enough days.
  const days = Array.from({ length: 260 }, (_, index) => ({
    ...minuteBars[index % 90]!,
    high: index === 7 ? 500 : 200,
    low: index === 8 ? 50 : 90,
  }));
  // Takes the oldest days, so both extremes are included from a count of 9 on.
  const summaryOf = (count: number) =>
    makeContext(1, { barSeries: { '1 Day': days.slice(0, count) } }).daily;

  it('has only the indicators for which there are enough bars', () => {
    // Without daily bars the summary is missing altogether, not an object full of nulls.
    expect(summaryOf(0)).toBeUndefined();
    // 14 bars have only 13 changes between them, one too few for a period of 14.
    expect(summaryOf(14)).toMatchObject({
      barsAvailable: 14,
      rsi14: null,
      atr14: null,
      sma20: null,
    });
    const hundred = summaryOf(100)!;
    expect(hundred).toMatchObject({ sma200: null, high52w: 500, low52w: 50 });
    // The single null is `sma200`, so 100 bars must be enough for all the other figures.
    expect(Object.values(hundred).filter((figure) => figure === null)).toHaveLength(1);
    // The highest price is more than 252 trading days old, the lowest just within them.
    expect(summaryOf(260)).toMatchObject({ high52w: 200, low52w: 50 });
  });
});

describe('the position', () => {
  const entryPrices = (position: object) => {
    const found = makeContext(1, { position: position as BrokerPosition }).position!;
    const { averageEntryPrice, averageCost, avgEntryPrice, averagePrice, entryPrice } = found;
    return [averageEntryPrice, averageCost, avgEntryPrice, averagePrice, entryPrice];
  };

  it('has its entry price under all field names', () => {
    expect(entryPrices({ averageCost: 50 })).toEqual([50, 50, 50, 50, 50]);
    // A zero stays in its own field but isn't spread to the others, which take the 12.
    expect(entryPrices({ averageEntryPrice: 0, entryPrice: 12 })).toEqual([0, 12, 12, 12, 12]);
    // With no price to spread, the fields keep what they had: null stays null, and absent ones
    // stay undefined.
    expect(entryPrices({ averageCost: null })).toEqual([
      undefined,
      null,
      undefined,
      undefined,
      undefined,
    ]);
  });
});

describe('the market session', () => {
  // The phase names only the premarket and the opening. At night and for an unreadable time it is
  // 'intraday' as well, so just the time bucket shows that the market is closed.
  it.each([
    ['03:59', 'intraday', 'after_hours'],
    ['04:00', 'premarket', 'premarket'],
    ['09:30', 'open', 'opening_5m'],
    ['09:35', 'open', 'opening_15m'],
    ['10:30', 'intraday', 'morning'],
    ['12:00', 'intraday', 'midday'],
    ['14:00', 'intraday', 'afternoon'],
    ['15:00', 'intraday', 'power_hour'],
    ['16:00', 'intraday', 'after_hours'],
    // Daylight saving time.
    ['2026-07-06T13:30:00Z', 'open', 'opening_5m'],
    // The last minute before an early close, and the first after it.
    ['2026-12-24T17:59:00Z', 'intraday', 'midday'],
    ['2026-12-24T18:00:00Z', 'intraday', 'after_hours'],
    ['never', 'intraday', 'after_hours'],
  ])('at %s has phase %s and time bucket %s', (time, phase, bucket) => {
    // Short times are placed on a winter day at New York's offset. Full instants, and the
    // unreadable 'never', are passed on as they are.
    const instant = /^\d\d:/.test(time) ? `2026-01-05T${time}:00-05:00` : time;
    expect([sessionPhase(instant), sessionTimeBucket(instant)]).toEqual([phase, bucket]);
  });
});

// In winter 14:30 UTC is 09:30 in New York, so the first two rows are the minute before the open
// and the open itself. At 13:00 on the early closing day the session is already over, while a
// crypto pair is open even on Christmas.
test.each([
  ['AAPL', '2026-12-23T14:29:00Z', false],
  ['AAPL', '2026-12-23T14:30:00Z', true],
  ['AAPL', '2026-12-24T18:00:00Z', false],
  ['BTC-USD', '2026-12-25T18:00:00Z', true],
])('the session of %s at %s is open: %s', (symbol, now, isOpen) => {
  expect(makeContext(1, { symbol, now }).session.isOpen).toBe(isOpen);
});

// The closing minute itself still counts as 0, and null starts one minute later. On the short day,
// 09:30 to 13:00 makes 210.
test.each([
  ['2026-12-23T20:45:00Z', 15],
  ['2026-12-23T21:00:00Z', 0],
  ['2026-12-23T21:01:00Z', null],
  // Christmas Eve and the day after Thanksgiving close at 13:00.
  ['2026-12-24T17:45:00Z', 15],
  ['2026-12-24T18:01:00Z', null],
  ['2026-11-27T14:30:00Z', 210],
])('at %s the market closes in %j minutes, however long ago the last trade was', (now, minutes) => {
  // One hour before now. If the session followed the last trade, the first row would give 75
  // minutes instead of 15.
  const lastTrade = new Date(Date.parse(now) - 3_600_000).toISOString();
  const { session } = makeContext(1, { now, watchItem: { lastUpdate: lastTrade } });
  expect(session.minutesUntilClose).toBe(minutes);
});

describe('the CSV table of recent bars', () => {
  const lines = barsToFeatureCsv(minuteBars)
    .split('\n')
    .map((line) => line.split(','));

  it('has the indicator values at each bar', () => {
    // One header line and 90 bars.
    expect(lines).toHaveLength(91);
    const row = (index: number) =>
      Object.fromEntries(lines[0]!.map((name, column) => [name, lines[index]![column]]));
    // A single bar is too short for a nine-bar average, so the cell is empty and not 0.
    expect(row(1)).toMatchObject({
      bar_time_et: '2026-01-05 09:15:00 ET',
      ema9: '',
      volume_ratio20: '',
    });
    // Each row may know only the bars up to its own. Computing from the first 60 shows that no
    // later bar leaks into row 60.
    const bars = minuteBars.slice(0, 60);
    const { open, volume } = bars.at(-1)!;
    expect(row(60)).toMatchObject({
      open: open.toFixed(4),
      volume: String(volume),
      vwap_session: vwap(bars)!.toFixed(4),
      ema50: ema(bars, 50)!.toFixed(4),
      rsi14: rsi(bars)!.toFixed(2),
      volume_ratio20: (
        volume /
        (bars.slice(-20).reduce((sum, bar) => sum + bar.volume, 0) / 20)
      ).toFixed(3),
    });
  });

  it('leaves unknown values empty', () => {
    const [, line] = barsToFeatureCsv([{ ...minuteBars[0]!, date: 'soon', volume: NaN }]).split(
      '\n',
    );
    // The bad date leaves the first cell empty and the NaN volume the sixth. The range of 0.16 on
    // a price of about 100 gives 0.160, which needs no volume, unlike the empty cell after it.
    expect(line).toMatch(/^,100\.0600,100\.1500,99\.9900,100\.1200,,0\.160,,/);
  });
});
