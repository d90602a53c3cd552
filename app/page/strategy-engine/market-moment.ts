import type { MarketBar } from '../../shared/market-bars';
import { etDateOf, etSecondsOfDay } from '../../shared/market-time';

/** A date and time of day in Eastern Time. */
export interface MarketMoment {
  /** YYYY-MM-DD. */
  date: string;
  /** Since midnight. */
  seconds: number;
}

const MAX_MOMENTS = 5000;
const known = new Map<string, MarketMoment | null>();

/**
 * Returns the start of a bar in Eastern Time, or null if its date is invalid. Cached, because the
 * same few hundred times are needed again at every price, for all symbols.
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
