/** Answers the copilot's suggested questions with figures from the prompt. */
import {
  describeAccount,
  describeQuote,
  formatPercent,
  levelAt,
  say,
  writeTable,
} from './facts.js';

/**
 * Limits the rows of both the briefing and the risk table.
 */
const MAX_ROWS = 8;
/** Daily moves in percent from which the demo calls a move confirmed, and extended. */
const CONFIRMED_PERCENT = 0.3;
const EXTENDED_PERCENT = 3;

/**
 * Only a missing figure becomes a dash; a change of 0 is still shown as a percentage.
 */
const formatDay = (percent) => (percent === undefined ? '—' : formatPercent(percent));

function briefDay(facts) {
  const header = say(facts, ['Symbol', 'Price', 'Day'], ['סימול', 'מחיר', 'שינוי יומי']);
  const rows = facts.quotes
    .slice(0, MAX_ROWS)
    .map(({ symbol, price, changePercent }) => [symbol, price, formatDay(changePercent)]);
  return [describeAccount(facts), writeTable([header, ...rows])];
}

function listSetups(facts) {
  // Without a price there is nothing to build the setups on, so only the description of the quote
  // is returned.
  if (facts.price === undefined) return [describeQuote(facts)];
  // Negative steps lie below the price and positive ones above. The breakout fails back under the
  // current price, the pullback one step below its support, at -2.
  const [below, above] = [levelAt(facts, -1), levelAt(facts, 1)];
  const table = writeTable([
    say(facts, ['Setup', 'Confirmed', 'Invalid'], ['סטאפ', 'אישור', 'פסילה']),
    say(
      facts,
      ['Breakout', `above ${above}`, `below ${facts.price}`],
      ['פריצה', `מעל ${above}`, `מתחת ל-${facts.price}`],
    ),
    say(
      facts,
      ['Pullback to support', `holds ${below}`, `below ${levelAt(facts, -2)}`],
      ['תיקון לתמיכה (Support)', `החזקה מעל ${below}`, `מתחת ל-${levelAt(facts, -2)}`],
    ),
  ]);
  return [describeQuote(facts), table];
}

function readMomentum(facts) {
  if (facts.price === undefined) return [describeQuote(facts)];
  // The default serves only the verdict, which is then "Flat". The table reads
  // `facts.changePercent` itself and shows a dash for a missing figure.
  const { changePercent = 0 } = facts;
  const size = Math.abs(changePercent);
  const direction = changePercent < 0 ? say(facts, 'Down', 'ירידה') : say(facts, 'Up', 'עלייה');
  const strength =
    size < EXTENDED_PERCENT ? say(facts, 'confirmed', 'מאושרת') : say(facts, 'extended', 'מתוחה');
  // By size: 0.2 is "Flat", 1.2 is "Up, confirmed" and -3 is "Down, extended", as the upper limit
  // itself already counts as extended.
  const verdict =
    size < CONFIRMED_PERCENT ? say(facts, 'Flat', 'ללא כיוון') : `${direction}, ${strength}`;
  const table = writeTable([
    [say(facts, 'Momentum', 'מומנטום'), verdict],
    [say(facts, 'Day', 'שינוי יומי'), formatDay(facts.changePercent)],
    [say(facts, 'Support', 'תמיכה (Support)'), levelAt(facts, -1)],
    [say(facts, 'Resistance', 'התנגדות'), levelAt(facts, 1)],
  ]);
  return [describeQuote(facts), table];
}

function reviewRisk(facts) {
  const { positions, accountValue } = facts;
  // An account value that is missing or zero gives a dash instead of a division by zero.
  const shareOf = (value) => (accountValue ? `${((value / accountValue) * 100).toFixed(1)}%` : '—');
  // Sorts by size, so that a large short position isn't pushed to the end by its negative value.
  // `toSorted` leaves the list in `facts` as it is.
  const rows = positions
    .toSorted((a, b) => Math.abs(b.marketValue) - Math.abs(a.marketValue))
    .slice(0, MAX_ROWS)
    .map(({ symbol, marketValue }) => [symbol, marketValue.toFixed(2), shareOf(marketValue)]);
  // Adds up all positions, including those beyond the rows shown. Shorts count in full: 6,000 long
  // and 4,000 short make 10,000, not 2,000.
  const exposure = positions.reduce((sum, { marketValue }) => sum + Math.abs(marketValue), 0);
  const table = writeTable([
    say(facts, ['Position', 'Value', 'Of account'], ['פוזיציה', 'שווי', 'חלק מהחשבון']),
    ...rows,
    [
      say(facts, 'Total notional exposure', 'חשיפה כוללת (Notional)'),
      exposure.toFixed(2),
      shareOf(exposure),
    ],
  ]);
  return [describeAccount(facts), table];
}

function explainStrategies(facts) {
  const symbol = facts.symbol || 'AAPL';
  // The suggested messages must match the patterns in chat-strategies.js, where "Stop it" or
  // "Deploy it" is recognised. Check them there before rewording a row.
  const english = [
    ['Step', 'Write to me'],
    ['1. Draft', `Create a strategy for ${symbol}`],
    ['2. Test', 'Backtest it'],
    ['3. Get signals', 'Deploy it'],
    ['4. Stop', 'Stop it'],
  ];
  const hebrew = [
    ['שלב', 'כתבו לי'],
    ['1. טיוטה', `צור אסטרטגיה עבור ${symbol}`],
    ['2. בדיקה', 'הרץ בקטסט'],
    ['3. איתותים', 'הפעל אותה'],
    ['4. עצירה', 'עצור אותה'],
  ];
  // Both texts speak of four messages, so they must change with the number of rows.
  const lead = say(
    facts,
    'A strategy needs a symbol, an entry, an exit and a stop loss. Four messages take you through it:',
    'אסטרטגיה צריכה סימול, כניסה, יציאה וסטופ (Stop loss). אפשר לעבור את כל הדרך בארבע הודעות:',
  );
  return [lead, writeTable(say(facts, english, hebrew))];
}

/**
 * The first matching pattern wins: "a briefing on my portfolio" gives the briefing, not the risk
 * table.
 */
const topics = [
  [/briefing|סקירה/i, briefDay],
  [/strategy|אסטרטגי/i, explainStrategies],
  [/opportunit|הזדמנו/i, listSetups],
  [/momentum|מומנטום/i, readMomentum],
  [/portfolio|account|worth|תיק|חשבון/i, reviewRisk],
];

export function answerQuestion(facts) {
  const write = topics.find(([pattern]) => pattern.test(facts.message))?.[1];
  // Each writer returns its parts as an array, which become paragraphs here. A message without a
  // known topic gets the quote.
  return write ? write(facts).join('\n\n') : describeQuote(facts);
}
