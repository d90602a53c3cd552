import type { MarketBar } from '../../../shared/market-bars';
import { etTimeOf, parseClock } from '../../../shared/market-time';
import { readText } from '../../../shared/value-readers';
import { barsOrNone, type Bars } from '../indicators/indicators';
import { marketMomentOf } from '../market-moment';

/** Returns the bars of the newest day whose start, in seconds since midnight, passes the test. */
function selectBars(bars: Bars, test: (seconds: number) => boolean): MarketBar[] {
  const list = barsOrNone(bars);
  const newest = list.at(-1);
  const today = newest && marketMomentOf(newest)?.date;
  return list.filter((bar) => {
    const moment = marketMomentOf(bar);
    return moment !== null && moment.date === today && test(moment.seconds);
  });
}

/** Returns the minute of a time such as 9:30, or the second of 9:30:15. NaN if it is invalid. */
function readClock(clock: string): [from: number, until: number] {
  const text = readText(clock);
  const from = parseClock(text) ?? NaN;
  return [from, from + (text.split(':').length === 3 ? 1 : 60)];
}

export function findAtEt(bars: Bars, clock: string): MarketBar | null {
  const [from, until] = readClock(clock);
  return selectBars(bars, (seconds) => seconds >= from && seconds < until)[0] ?? null;
}

export function findAtOrAfterEt(bars: Bars, clock: string): MarketBar | null {
  const [from] = readClock(clock);
  return selectBars(bars, (seconds) => seconds >= from)[0] ?? null;
}

export function findAtOrBeforeEt(bars: Bars, clock: string): MarketBar | null {
  const [, until] = readClock(clock);
  return selectBars(bars, (seconds) => seconds < until).at(-1) ?? null;
}

/** The end is exclusive. */
export function betweenEt(bars: Bars, start: string, end: string): MarketBar[] {
  const [[from], [until]] = [readClock(start), readClock(end)];
  return selectBars(bars, (seconds) => seconds >= from && seconds < until);
}

/** Returns HH:MM:SS. */
export function getBarEtTimeFull(bar: MarketBar | null | undefined): string | null {
  return etTimeOf(bar?.date);
}
