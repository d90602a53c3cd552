/** The market story, written from the page's own regime, breadth and movers. */
import { formatPercent, isNumber, notice, readJsonAfter } from './facts.js';
import { rankHeadlines, translateHeadline } from './news-brief.js';

/** In English and Hebrew. */
const themes = {
  ai_infrastructure: ['AI infrastructure sets the pace', 'תשתיות הבינה המלאכותית מכתיבות את הקצב'],
  semiconductors: ['Chip stocks set the pace', 'מניות השבבים מכתיבות את הקצב'],
  risk_off: ['Investors step back from risk', 'המשקיעים מתרחקים מסיכון'],
  volatility: ['Prices swing widely', 'המחירים מתנודדים בחדות'],
  energy: ['Energy sets the pace', 'האנרגיה מכתיבה את הקצב'],
  earnings: ['Earnings move the market', 'הדוחות מזיזים את השוק'],
  broad_rally: ['A broad rally', 'עליות רוחביות'],
  sector_rotation: ['Money rotates between sectors', 'הכסף נע בין המגזרים'],
};

/**
 * The limit is inclusive: an RSI of exactly 70 counts as stretched.
 */
const HIGH_RSI = 70;

export function tellMarketStory(facts, prompt) {
  // Binds the language once, so that watchMover and findRisk can take this function instead of the
  // facts.
  const say = (english, hebrew) => (facts.isHebrew ? hebrew : english);
  // If the snapshot is absent, market is an empty object and each field below is undefined. The
  // story is then still written, from its fallbacks.
  const { market = {}, supplementaryHeadlines } = readJsonAfter(prompt, 'Market snapshot JSON:');
  const { deterministicRegime, deterministicConfidence, breadth, topMovers } = market;
  // The lookup of the theme below needs a pair of strings. Object.hasOwn turns away unknown
  // regimes, a missing one and inherited names such as toString.
  const regime = Object.hasOwn(themes, deterministicRegime)
    ? deterministicRegime
    : 'sector_rotation';
  // formatPercent calls toFixed, which would throw on a missing change. The page's order is kept,
  // so "largest" relies on the list arriving sorted.
  const movers = (topMovers ?? []).filter(({ changePct }) => isNumber(changePct));
  // Missing counts add up to NaN, and NaN > 0 is false, as is 0 > 0. A true value therefore also
  // proves that breadth exists, which the texts below rely on when they read its fields without a
  // check.
  const hasBreadth = breadth?.advancing + breadth?.declining > 0;
  // Empty without movers, which leaves the sentence about them out of the narrative.
  const leaders = movers
    .slice(0, 3)
    .map(({ symbol, changePct }) => `${symbol} ${formatPercent(changePct)}`)
    .join(', ');
  const theme = say(...themes[regime]);
  // Before the open, the movers are described as those of the last session, and the headline
  // leaves out the share of advancing stocks.
  const isPremarket = breadth?.session === 'premarket';
  // The headline is a list of two parts, the theme and its qualifier. In the catalysts, the move
  // parsed from a headline sets the direction, ticker and confidence. One without a move becomes
  // mixed, with low confidence and no ticker.
  return {
    regime,
    themeLabel: theme,
    headline: [
      theme,
      isPremarket
        ? say('in the last session', 'ביום המסחר האחרון')
        : hasBreadth
          ? say(
              `with ${breadth.advancingPct}% of stocks advancing`,
              `כש-${breadth.advancingPct}% מהמניות עולות`,
            )
          : say('while breadth is still unknown', 'כשרוחב השוק עדיין אינו ידוע'),
    ],
    narrative: [
      hasBreadth &&
        say(
          `${breadth.advancing} stocks are up and ${breadth.declining} are down${isPremarket ? ' before the open' : ''}.`,
          `${isPremarket ? 'לפני הפתיחה ' : ''}${breadth.advancing} מניות עולות ו-${breadth.declining} יורדות.`,
        ),
      leaders &&
        say(
          `The largest moves ${isPremarket ? 'of the last session were' : 'are'} ${leaders}.`,
          `התנועות הגדולות${isPremarket ? ' של יום המסחר האחרון' : ''}: ${leaders}.`,
        ),
      notice(facts),
    ].filter(Boolean),
    confidence: isNumber(deterministicConfidence) ? deterministicConfidence : 50,
    // The server derives it from the confidence.
    confidenceLabel: '',
    watch: movers.slice(0, 5).map((mover) => watchMover(mover, say)),
    risks: [findRisk(movers, hasBreadth && breadth, say)],
    catalysts: rankHeadlines(supplementaryHeadlines?.headlines ?? [])
      .slice(0, 4)
      .map(({ title, source, move }) => ({
        title: say(title, translateHeadline(title)),
        summary: say(`Reported by ${source}.`, `לפי דיווח של ${source}.`),
        direction: move ? (move.isUp ? 'bullish' : 'bearish') : 'mixed',
        tickers: move ? [move.symbol] : [],
        confidence: move ? 'medium' : 'low',
      })),
    calendar: [],
  };
}

/**
 * The defaults apply only to fields that are undefined. A change of -2.5 with a volumeRatio of 3
 * and no rsi gives caution and "-2.50% on 3x its usual volume, RSI 50". An unchanged stock counts
 * as up.
 */
function watchMover({ symbol, changePct, volumeRatio = 1, rsi = 50 }, say) {
  const isUp = changePct >= 0;
  const change = formatPercent(changePct);
  return {
    symbol,
    insight: isUp
      ? say("Among the day's strongest stocks.", 'בין המניות החזקות של יום המסחר.')
      : say("Among the day's weakest stocks.", 'בין המניות החלשות של יום המסחר.'),
    severity: isUp ? 'positive' : 'caution',
    evidence: say(
      `${change} on ${volumeRatio}x its usual volume, RSI ${rsi}`,
      `שינוי ${change}, מחזור פי ${volumeRatio} מהרגיל, RSI ${rsi}`,
    ),
  };
}

/**
 * Gives one risk, the first that applies: a stretched mover, then weak breadth, then a general
 * caution. So the list of risks is never empty.
 */
function findRisk(movers, breadth, say) {
  // A mover without an rsi is passed over, because undefined >= 70 is false.
  const stretched = movers.find(({ rsi }) => rsi >= HIGH_RSI);
  if (stretched) {
    const { symbol, rsi } = stretched;
    return {
      title: say('Stretched leaders', 'המובילות מתוחות'),
      detail: say(`${symbol} has an RSI of ${rsi}.`, `ה-RSI של ${symbol} עומד על ${rsi}.`),
    };
  }
  // The caller passes false when there is no breadth. Its advancingPct is then undefined, and the
  // comparison fails. Exactly 50 isn't weak.
  if (breadth?.advancingPct < 50) {
    return {
      title: say('Weak breadth', 'רוחב שוק חלש'),
      detail: say('More stocks are falling than rising.', 'יותר מניות יורדות מאשר עולות.'),
    };
  }
  return {
    title: say('Moves can reverse', 'המגמה עלולה להתהפך'),
    detail: say('One session makes no trend.', 'יום מסחר אחד אינו מגמה.'),
  };
}
