import type { MarketBar } from '../../../shared/market-bars';
import { etTimeOf, parseClock } from '../../../shared/market-time';
import { readText } from '../../../shared/value-readers';
import { barsOrNone, type Bars } from '../indicators/indicators';
import { marketMomentOf } from '../market-moment';

/** The bars of the newest day that begin at a second of the day which passes the test. */
function selectBars(bars: Bars, test: (seconds: number) => boolean): MarketBar[] {
  const list = barsOrNone(bars);
  const newest = list.at(-1);
  const today = newest && marketMomentOf(newest)?.date;
  return list.filter((bar) => {
    const moment = marketMomentOf(bar);
    return moment !== null && moment.date === today && test(moment.seconds);
  });
}

/** The minute that a clock text such as 9:30 means, or the second with 9:30:15; else nothing. */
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

/** Without the end. */
export function betweenEt(bars: Bars, start: string, end: string): MarketBar[] {
  const [[from], [until]] = [readClock(start), readClock(end)];
  return selectBars(bars, (seconds) => seconds >= from && seconds < until);
}

/** HH:MM:SS. */
export function getBarEtTimeFull(bar: MarketBar | null | undefined): string | null {
  return etTimeOf(bar?.date);
}
