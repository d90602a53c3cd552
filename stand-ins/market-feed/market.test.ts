/*
 * Checks the generated market directly, without a server, by passing explicit times to its
 * methods. The tests compare independent ways to reach the same number: live quotes against
 * history bars, the close used for changes against the close of a full day, and one market
 * instance against another. No prices are written down; the expectations are relations, ranges and
 * trading hours, so they don't depend on particular random values.
 */
import { describe, expect, it } from 'vitest';
import { bucketsOf } from './history';
import { createMarket, joinBars, type Quote } from './market';
import type { PriceBar } from './minute-trades';
import { dateAt } from './price-path';

const minute = 60_000;
/** An ordinary Wednesday; 18:30 UTC is 13:30 in New York. */
const wednesday = Date.parse('2026-12-16T18:30:00Z');
/**
 * In New York this is still Saturday, 22:00, so the stock market is closed by either calendar.
 */
const sunday = Date.parse('2026-12-20T03:00:00Z');

/**
 * Reads a minute at four quotes a second from a new market, so no cached state carries over
 * between calls. The first quote is 250 ms after the start and the last exactly at the end of the
 * minute, when its last trade has happened and the next minute's first has not.
 */
function quotesOver(start: number, symbol: string, options = {}): Quote[] {
  const market = createMarket(options);
  const instrument = market.find(symbol)!;
  return Array.from({ length: 240 }, (_, beat) =>
    market.quote(instrument, start + (beat + 1) * 250),
  );
}

describe('the generated market', () => {
  it('generates the same prices in every run, and others with another seed', () => {
    const [first, second] = [quotesOver(wednesday, 'AAPL'), quotesOver(wednesday, 'AAPL')];
    expect(second).toEqual(first);
    expect(quotesOver(wednesday, 'AAPL', { seed: 2 })).not.toEqual(first);

    // Read in another order, after later days.
    const market = createMarket();
    const apple = market.find('AAPL')!;
    // Fills the caches with later times first. The last read then lies before the minutes already
    // added up for that day, so `dayOf` must discard its tally and start again.
    market.quote(apple, wednesday + 30 * 24 * 60 * minute);
    market.quote(apple, wednesday + minute);
    expect(market.quote(apple, wednesday + 250)).toEqual(first[0]);
  });

  it.each([
    ['AAPL', wednesday, {}],
    ['WILD', Date.parse('2026-12-16T14:30:00Z'), {}],
    ['QUIET', wednesday, {}],
    ['BTC-USD', sunday, {}],
    ['AAPL', sunday, { alwaysOpen: true }],
  ])('builds the %s bar from the live quotes', (symbol, start, options) => {
    const market = createMarket(options);
    const instrument = market.find(symbol)!;
    // Until the minute's first trade, a quote still shows an older one, which doesn't belong in
    // this bar.
    const quotes = quotesOver(start, symbol, options).filter(({ trade }) => trade.at >= start);
    // Each quote becomes a flat bar at its price. Volume stays zero, since quotes can skip trades;
    // it is checked through `dayVolume` below.
    const live = quotes.reduce<PriceBar | null>((bar, { trade: { price } }) => {
      return joinBars(bar, {
        startsAt: start,
        open: price,
        high: price,
        low: price,
        close: price,
        volume: 0,
      });
    }, null);

    const path = market.pathOf(instrument, dateAt(instrument, start));
    // Bars are addressed by minute of the day: counted from midnight in New York, 13:30 is minute
    // 810, so the range is 810 to 811.
    const first = (start - path.startsAt) / minute;
    const at = { start: first, end: first + 1 };
    const [bucket] = bucketsOf(instrument, path, at, 1, start + minute);
    const history = bucket!.bar;

    // A thinly traded symbol may have no trade in this minute; then both sides must be empty, and
    // there is nothing more to compare.
    expect(live === null).toBe(history === null);
    if (!live || !history) return;
    expect(live.close).toBe(history.close);
    // Quotes sample the minute and may miss its extremes, so they must lie within the bar but
    // needn't reach its high or low. The close is exact, because the last quote sees the last
    // trade.
    expect(live.high).toBeLessThanOrEqual(history.high);
    expect(live.low).toBeGreaterThanOrEqual(history.low);
    const before = market.quote(instrument, start).dayVolume;
    expect(market.quote(instrument, start + minute).dayVolume - before).toBe(history.volume);
  });

  it('moves indices with their funds, and the volatility index against them', () => {
    const market = createMarket();
    for (let day = 0; day < 20; day += 1) {
      const [fund, index, volatility] = ['SPY', '^GSPC', '^VIX'].map((symbol) => {
        const quote = market.quote(market.find(symbol)!, wednesday - day * 24 * 60 * minute);
        return (quote.trade.price / quote.previousClose - 1) * 100;
      });
      // Changes are in percent: if the fund gains 0.5, the index must gain between 0.4 and 0.6,
      // and the volatility index must fall. Its direction isn't checked for fund moves of 0.2 or
      // less.
      expect(Math.abs(index! - fund!)).toBeLessThan(0.1);
      if (Math.abs(fund!) > 0.2) expect(Math.sign(volatility!)).toBe(-Math.sign(fund!));
    }
  });

  it('follows exchange hours, including short days and holidays', () => {
    const market = createMarket();
    const apple = market.find('AAPL')!;
    const at = (time: string) => market.quote(apple, Date.parse(time));
    // In New York these are 8:00, 9:31, 16:30, 13:30 after a 13:00 close, and 9:31 in summer. With
    // the winter offset, the last would be 8:31 and count as premarket.
    const cases: [string, string, string][] = [
      ['premarket', '2026-12-16T13:00:00Z', 'pre'],
      ['regular session', '2026-12-16T14:31:00Z', 'regular'],
      ['after hours', '2026-12-16T21:30:00Z', 'post'],
      ['after the short session of Christmas Eve', '2026-12-24T18:30:00Z', 'post'],
      ['summer time', '2026-07-15T13:31:00Z', 'regular'],
    ];
    for (const [name, time, phase] of cases) {
      expect(at(time).trade, name).toMatchObject({ phase });
      // A trade less than a minute old shows that the phase is current and not left over from an
      // earlier session.
      expect(Date.parse(time) - at(time).trade.at, name).toBeLessThan(minute);
    }
    // Christmas and the weekend: the last trade is from Thursday's after-hours session.
    expect(new Date(at('2026-12-27T12:00:00Z').trade.at).toISOString()).toMatch(
      /^2026-12-24T21:59/,
    );
  });

  it('computes changes from the right close', () => {
    const market = createMarket();
    const apple = market.find('AAPL')!;
    // An infinite time is clamped to the end of the day, so this is the final close whatever time
    // the quotes use.
    const closeOf = (date: string) => market.dayOf(apple, date, Infinity).session!.close;
    const quote = (time: string) => market.quote(apple, Date.parse(time));
    // Before the open, there is no session yet and the change refers to Tuesday's close. After
    // hours, Wednesday's session is complete, but the change still refers to Tuesday. On Sunday,
    // the latest session is Friday's, so its base is Thursday's close.
    expect(quote('2026-12-16T13:00:00Z')).toMatchObject({
      session: null,
      previousClose: closeOf('2026-12-15'),
    });
    expect(quote('2026-12-16T21:30:00Z')).toMatchObject({
      session: { close: closeOf('2026-12-16') },
      previousClose: closeOf('2026-12-15'),
    });
    expect(quote('2026-12-20T12:00:00Z')).toMatchObject({
      session: { close: closeOf('2026-12-18') },
      previousClose: closeOf('2026-12-17'),
    });
  });

  it('trades on Sunday night if always open, without changing regular sessions', () => {
    // Counts distinct prices among the 240 quotes; 1 means that the last trade before the weekend
    // stands throughout.
    const prices = (options: object) =>
      new Set(quotesOver(sunday, 'AAPL', options).map(({ trade }) => trade.price)).size;
    expect(prices({})).toBe(1);
    expect(prices({ alwaysOpen: true })).toBeGreaterThan(10);
    expect(quotesOver(sunday, 'AAPL', { alwaysOpen: true }).at(-1)!.trade.phase).toBe('post');

    const session = (options: object) => {
      const market = createMarket(options);
      return market.dayOf(market.find('AAPL')!, '2026-12-16', Infinity).session;
    };
    // Compares the whole bar including volume, so night trading must not shift any random numbers
    // of the regular session.
    expect(session({ alwaysOpen: true })).toEqual(session({}));
  });

  it('stays near the listed prices, with each symbol’s volatility', () => {
    const market = createMarket();
    // Also checks that the close is between 0.3 and 3 times the listed price. The result is the
    // session's relative range: a high of 103 and a low of 100 give 0.03.
    const rangeOf = (symbol: string) => {
      const { session } = market.dayOf(market.find(symbol)!, '2026-12-16', Infinity);
      expect(session!.close / market.find(symbol)!.price).toBeGreaterThan(0.3);
      expect(session!.close / market.find(symbol)!.price).toBeLessThan(3);
      return session!.high / session!.low - 1;
    };
    expect(rangeOf('QUIET')).toBeLessThan(0.015);
    expect(rangeOf('AAPL')).toBeLessThan(0.06);
    expect(rangeOf('WILD')).toBeGreaterThan(0.06);

    // Quoted at 13:30 in New York, the halted stock still shows its trade from 10:44 with the
    // original time.
    const halted = market.quote(market.find('HALT')!, wednesday);
    expect(new Date(halted.trade.at).toISOString()).toMatch(/^2026-12-16T15:44/);
    expect(market.find('NOSUCH')).toBeNull();
  });
});
