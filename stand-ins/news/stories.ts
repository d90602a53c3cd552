import type { Market } from '../market-feed';

/** Each publisher has one new story in this interval. */
const STORY_INTERVAL_MS = 600_000;
const STORIES_SHOWN = 6;

export interface Story {
  /** The same for each request, and after a restart. */
  id: number;
  symbol: string;
  title: string;
  summary: string;
  publishedAt: Date;
}

const formatPrice = (price: number) => `$${price.toFixed(2)}`;

/**
 * A publisher's latest stories, newest first. Each reports a price of the stand-in market at its
 * time. `agent-tools/answers/news-brief.js` translates these sentences.
 */
export function writeStories(
  market: Market,
  publisher: string,
  symbols: readonly string[],
  now: number,
): Story[] {
  // Staggers the publishers in the feed.
  const delayMs = [...publisher].reduce(
    (sum, letter) => (sum * 31 + letter.charCodeAt(0) * 1000) % STORY_INTERVAL_MS,
    0,
  );
  const newest = Math.floor((now - delayMs) / STORY_INTERVAL_MS);
  return Array.from({ length: STORIES_SHOWN }, (_, age) => {
    const id = newest - age;
    const at = id * STORY_INTERVAL_MS + delayMs;
    const instrument = market.find(symbols[id % symbols.length]!)!;
    const { symbol, name } = instrument;
    const { trade, previousClose } = market.quote(instrument, at);
    const change = (trade.price / previousClose - 1) * 100;
    const move = `${change < 0 ? 'falls' : 'rises'} ${Math.abs(change).toFixed(2)}%`;
    return {
      id,
      symbol,
      title: `${name} (${symbol}) ${move} to ${formatPrice(trade.price)}`,
      summary: `The previous close was ${formatPrice(previousClose)}. Demo news, from simulated prices.`,
      publishedAt: new Date(at),
    };
  });
}
