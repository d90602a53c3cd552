import type { MarketBar } from '../../shared/market-bars';
import { etDateOf, etSecondsOfDay } from '../../shared/market-time';

/** Where a time lies on the market's clock. */
export interface MarketMoment {
  /** YYYY-MM-DD. */
  date: string;
  /** Since midnight. */
  seconds: number;
}

const MAX_MOMENTS = 5000;
const known = new Map<string, MarketMoment | null>();

/**
 * The start of a bar in Eastern Time, or null when its date is unreadable. The same few hundred
 * times are asked for again at every price, on all symbols, so they are remembered.
 */
export function marketMomentOf({ date: text }: MarketBar): MarketMoment | null {
  let moment = known.get(text);
  if (moment === undefined) {
    const date = etDateOf(text);
    const seconds = etSecondsOfDay(text);
    moment = date === null || seconds === null ? null : { date, seconds };
    if (known.size >= MAX_MOMENTS) known.clear();
    known.set(text, moment);
  }
  return moment;
}
