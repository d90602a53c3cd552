/** Answers that the app parses as JSON. */
import { describeAccount, describeQuote, formatPercent, levelAt, notice } from './facts.js';

/** A smaller daily change counts as neutral. */
const FLAT_PERCENT = 0.3;

/**
 * A missing or zero change counts as up, so callers that tell three cases apart must test isFlat
 * first.
 */
const isUp = ({ changePercent = 0 }) => changePercent >= 0;
/**
 * Exactly 0.3 in either direction is no longer flat.
 */
const isFlat = ({ changePercent = 0 }) => Math.abs(changePercent) < FLAT_PERCENT;

/** Quotes that have changed today, largest change first. */
const findMovers = ({ quotes }) =>
  quotes
    .filter(({ changePercent }) => changePercent)
    .toSorted((a, b) => Math.abs(b.changePercent) - Math.abs(a.changePercent));

export function analyzeStock(facts) {
  const { symbol, price, changePercent = 0, isHebrew } = facts;
  // A change of 0.2 gives wait, 1.5 gives long and -1.5 gives short.
  const side = isFlat(facts) ? 'wait' : isUp(facts) ? 'long' : 'short';
  // Mirrors the trade's levels for a short. At a price of 200, a long has its stop at 198 and its
  // target at 204, a short 202 and 196. The target is twice as far away as the stop, hence the
  // fixed rr of 2.
  const direction = side === 'short' ? -1 : 1;
  const [support, resistance] = [levelAt(facts, -1), levelAt(facts, 1)];
  const headline = describeQuote(facts);
  // Serves as the risk score, so the direction doesn't matter: a change of 1.5 or -1.5 gives 65,
  // and the cap is reached at 5.
  const strength = Math.min(100, Math.round(50 + Math.abs(changePercent) * 10));
  // Runs from -100 to 100 and keeps the direction: 1.5 gives 38 and -1.5 gives -38. Rounding up
  // before the sign is applied means that even a tiny change scores at least 1 either way.
  const momentum =
    Math.sign(changePercent) * Math.min(100, Math.ceil(Math.abs(changePercent) * 25));
  const evidence = [headline, notice(facts)];
  // Both prices are null when the stock has none. The answer then lists no key levels, and the
  // filter below leaves no annotations.
  const keyLevels = [
    { kind: 'support', price: support, label: 'Price -1%', strength: 'medium' },
    { kind: 'resistance', price: resistance, label: 'Price +1%', strength: 'medium' },
  ];
  return {
    assistantMessage: headline,
    symbol,
    headline,
    bias: side,
    confidence: 50,
    confidenceLabel: 'medium',
    marketSession: isHebrew ? 'הדגמה' : 'Demo',
    momentum: { score: momentum, label: formatPercent(changePercent), summary: headline, evidence },
    risk: { score: strength, label: 'Demo', summary: notice(facts), evidence: [] },
    keyLevels: price === undefined ? [] : keyLevels,
    tradeIdea: {
      side,
      entry: side === 'wait' ? null : (price ?? null),
      stop: side === 'wait' ? null : levelAt(facts, -direction),
      target: side === 'wait' ? null : levelAt(facts, 2 * direction),
      rr: side === 'wait' || price === undefined ? null : 2,
      trigger: headline,
      invalidation: notice(facts),
      timeFrame: 'intraday',
    },
    marketContext: { summary: notice(facts), factors: [] },
    annotations: keyLevels
      .filter((level) => level.price !== null)
      .map((level) => ({
        kind: 'level',
        price: level.price,
        priceLow: null,
        priceHigh: null,
        label: level.label,
        color: null,
      })),
    followUpQuestions: [
      isHebrew ? `מה עשתה ${symbol} אתמול?` : `What did ${symbol} do yesterday?`,
      isHebrew ? `הצג גרף של ${symbol}` : `Show me a chart of ${symbol}`,
    ],
  };
}

/**
 * The lean moves ten points from one side to the other, so the three always add up to 100: a rise
 * gives 35, 15 and 50. With noEdge the largest in each case, the fixed verdict fits.
 */
export function predictDirection(facts) {
  const lean = isFlat(facts) ? 0 : isUp(facts) ? 10 : -10;
  const probabilities = { upFirst: 25 + lean, downFirst: 25 - lean, noEdge: 50 };
  return {
    verdict: 'no_edge',
    probabilities,
    summaryText: notice(facts),
    evidenceLines: [describeQuote(facts)],
  };
}

export function briefTheDay(facts) {
  const { isHebrew, quotes } = facts;
  // A quote without a change adds zero but still counts in the average: changes of 3, 1 and none
  // give 1.33.
  const total = quotes.reduce((sum, { changePercent = 0 }) => sum + changePercent, 0);
  // Shaped like a quote so that isFlat and isUp accept it. The check avoids 0 / 0, whose NaN would
  // end up in the headline.
  const average = { changePercent: quotes.length ? total / quotes.length : 0 };
  // Undefined if nothing has moved. The answer then has no biggestMover, because spreading
  // undefined adds no property, and no follow-up question.
  const [mover] = findMovers(facts);
  const day = formatPercent(average.changePercent);
  return {
    mood: {
      tone: isFlat(average) ? 'quiet' : isUp(average) ? 'up' : 'down',
      headline: isHebrew ? `הסימולים שלכם: ${day} בממוצע` : `Your symbols: ${day} on average`,
      summary: notice(facts),
    },
    news: findMovers(facts)
      .slice(0, 3)
      .map((quote) => ({
        headline: describeQuote({ isHebrew, ...quote }),
        tickers: [quote.symbol],
        whyItMatters: isHebrew
          ? 'זו אחת התנועות הגדולות היום בין הסימולים שלכם.'
          : "It is one of today's largest moves among your symbols.",
      })),
    portfolio: {
      narrative: describeAccount(facts),
      ...(mover && {
        biggestMover: {
          symbol: mover.symbol,
          direction: isUp(mover) ? 'up' : 'down',
          reason: describeQuote({ isHebrew, ...mover }),
        },
      }),
    },
    watchToday: quotes
      .slice(0, 3)
      .map((quote) => ({ label: describeQuote({ isHebrew, ...quote }) })),
    biggerPicture: notice(facts),
    followUps: mover
      ? [isHebrew ? `מה קורה עם ${mover.symbol}?` : `How is ${mover.symbol} doing?`]
      : [],
  };
}

export function findNews(facts) {
  // The list stays empty whatever the prompt asks, and the notice takes the place of a summary.
  return { success: true, items: [], primaryCatalystSummary: notice(facts), riskFlags: [] };
}
