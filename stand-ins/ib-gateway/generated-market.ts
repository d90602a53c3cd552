import { addDays, weekdayOf } from '../../app/shared/calendar-dates';
import { minutesPerDay } from '../market-feed/day-shape';
import { bucketsOf, datesBetween, phaseWindows } from '../market-feed/history';
import type { Instrument } from '../market-feed/instruments';
import { createMarket, joinBars, type MarketOptions } from '../market-feed/market';
import { minuteMs, MinuteTrades, type PriceBar } from '../market-feed/minute-trades';
import { startOf } from '../market-feed/price-path';
import type { Market } from './market';

const dayMs = 24 * 60 * minuteMs;

/** Combines the trades of a period within one minute into a bar. */
function barWithin(trades: MinuteTrades, from: number, to: number): PriceBar | null {
  let bar: PriceBar | null = null;
  // Both limits come from countUntil, so neighbouring parts share a limit and no trade is counted
  // twice or lost. Without trades in the period, the result stays null.
  for (let trade = trades.countUntil(from); trade < trades.countUntil(to); trade++) {
    const price = trades.priceOf(trade);
    const volume = trades.size;
    bar = joinBars(bar, {
      startsAt: from,
      open: price,
      high: price,
      low: price,
      close: price,
      volume,
    });
  }
  return bar;
}

/** Uses the market of the other stand-ins, so that all data sources agree. */
export function createGeneratedMarket(options: MarketOptions = {}): Market {
  const market = createMarket(options);
  // IB writes share classes with a space.
  const find = (symbol: string) => market.find(symbol.replace(' ', '-'));

  function* dayBars(instrument: Instrument, from: number, to: number, barMs: number) {
    let group: PriceBar | null = null;
    for (const date of datesBetween(instrument, from, to)) {
      const { session } = market.dayOf(instrument, date, to);
      if (!session) continue;
      // The first date of the period that the bar covers: the day itself, the Monday of its week,
      // or the first of its month for every other size. With Sunday as 0, a Wednesday gives (3 +
      // 6) % 7 = 2 days back.
      const first =
        barMs === dayMs
          ? date
          : barMs === 7 * dayMs
            ? addDays(date, -((weekdayOf(date) + 6) % 7))
            : `${date.slice(0, 8)}01`;
      const startsAt = startOf(instrument, first);
      // A new period has begun, so the previous bar is complete. This needs the dates in ascending
      // order.
      if (group && group.startsAt !== startsAt) {
        yield group;
        group = null;
      }
      group = joinBars(group, { ...session, startsAt });
    }
    // No later date follows to push out the last period.
    if (group) yield group;
  }

  function* minuteBars(
    instrument: Instrument,
    from: number,
    to: number,
    barMs: number,
    regularHours: boolean,
  ) {
    for (const date of datesBetween(instrument, from, to)) {
      const path = market.pathOf(instrument, date);
      const session = phaseWindows(instrument, path).find(({ phase }) => phase === 'regular');
      const window = regularHours ? session : { start: 0, end: minutesPerDay };
      if (!window) continue;
      // Below a minute, barMs / minuteMs is a fraction, so the buckets stay one minute long and
      // are divided further down.
      for (const { startsAt, endsAt, bar } of bucketsOf(
        instrument,
        path,
        window,
        Math.max(1, barMs / minuteMs),
        to,
      )) {
        if (!bar || endsAt <= from || startsAt >= to) continue;
        if (barMs >= minuteMs) {
          // A bar that began before the requested range is left out, not cut.
          if (startsAt >= from) yield { ...bar, startsAt };
          continue;
        }
        const minute = (startsAt - path.startsAt) / minuteMs;
        const trades = new MinuteTrades(instrument, path, minute);
        // Parts count from the start of the minute, not from the requested start. Those that begin
        // too early are skipped, and the last one ends at the end of the range at the latest.
        for (let at = startsAt; at < endsAt && at < to; at += barMs) {
          const part = at >= from ? barWithin(trades, at, Math.min(at + barMs, to)) : null;
          if (part) yield part;
        }
      }
    }
  }

  return {
    quote(symbol, now) {
      const instrument = find(symbol);
      if (!instrument || instrument.kind === 'crypto') return null;
      const { trade, bid, ask, dayVolume, session, previousClose } = market.quote(instrument, now);
      // While the day has no session, regularPrice falls back to the previous close.
      return {
        last: trade.price,
        tradedAt: trade.at,
        bid,
        ask,
        volume: dayVolume,
        previousClose,
        regularPrice: session?.close ?? previousClose,
      };
    },
    bars(symbol, from, to, barMs, regularHours) {
      const instrument = find(symbol);
      if (!instrument) return [];
      // Daily and longer bars are made of sessions, so regularHours makes no difference to them.
      return barMs >= dayMs
        ? [...dayBars(instrument, from, to, barMs)]
        : [...minuteBars(instrument, from, to, barMs, regularHours)];
    },
  };
}
