/**
 * Parses requests for a card from the user's message. Each function returns a tool call, or
 * undefined.
 */
import { levelAt } from './facts.js';

/**
 * Removes the thousands separators, which `Number` would turn into NaN: "1,180.5" becomes 1180.5.
 */
const readAmount = (text) => Number(text.replaceAll(',', ''));

/**
 * Builds the source of a module as text. `JSON.stringify` quotes the title, so quotation marks in
 * it can't break the code. The generated check uses the second-last bar, as the last may still be
 * open; with fewer than two bars nothing matches.
 */
function writeAlertCode(title, sign, level) {
  return `module.exports = {
  metadata: { name: ${JSON.stringify(title)} },
  evaluate(context, sdk) {
    const bar = sdk.bars.forSize(context, "1 min").at(-2);
    const matched = !sdk.state.get("fired") && Boolean(bar) && bar.close ${sign} ${level};
    const summary = ${JSON.stringify(title)};
    return {
      matched,
      title: summary,
      summary,
      actions: matched ? [sdk.actions.alert(summary)] : [],
      stateUpdates: matched ? { fired: true } : {},
    };
  },
};`;
}

export function draftAlert(facts) {
  const { message, symbol, isHebrew } = facts;
  if (!/\b(alert|notify|tell me when)\b|התראה|התרע|תודיע|תגיד/i.test(message)) return undefined;
  const isBelow = /below|under|drops|falls|מתחת/i.test(message);
  // Bar sizes are cut out first, so "1m close below 180.25" gives 180.25. The `\d` in the
  // lookahead stops the pattern from settling for the first digits of a number that it must skip.
  const named = /(\d[\d,]*(?:\.\d+)?)(?!\s*m\b|\d)/.exec(
    message.replace(/\b\d+[\s-]*m(?:in)?\w*/gi, ''),
  );
  // Without a number in the message, the level is one step from the price, on the side that the
  // alert watches.
  const level = named ? readAmount(named[1]) : levelAt(facts, isBelow ? -1 : 1);
  if (!symbol || level === null) return undefined;
  const title = isHebrew
    ? `${symbol} סוגרת ${isBelow ? 'מתחת ל-' : 'מעל '}${level}`
    : `${symbol} closes ${isBelow ? 'below' : 'above'} ${level}`;
  return {
    name: 'create_informational_alert_draft',
    arguments: {
      symbol,
      title,
      triggerSummary: `${title} ${isHebrew ? 'בנר של דקה' : 'on a 1-minute bar'}`,
      timeframe: '1 min',
      requiredConditions: [title],
      code: writeAlertCode(title, isBelow ? '<' : '>', level),
      readyToConfirm: true,
    },
  };
}

/**
 * The first match wins, so the order counts: "year to date", "five years" and "half a year" all
 * contain "year" and must be tested before 1Y. "6 min" is kept out of 6M.
 */
const chartRanges = {
  YTD: /\bytd\b|year.to.date|מתחילת השנה/i,
  '5Y': /\b(?:5|five)[\s-]*y|(?:5|חמש) שנים/i,
  '6M': /\b(?:6|six)[\s-]*m(?!in)|half a year|(?:6|שישה) חודשים|חצי שנה/i,
  '1Y': /\b1\s*y|\b12[\s-]*months?|year|שנה|שנתי/i,
  '5D': /\b(?:5|five)[\s-]*d|week|(?:5|חמישה) ימים|שבוע/i,
  '1D': /\b(?:1|one)[\s-]*d|today|intraday|היום/i,
};

export function showChart({ message, symbol }) {
  if (!symbol || !/\b(show|open|render)\b.*\bchart\b|(הצג|הרא).*גרף/i.test(message))
    return undefined;
  const timeframe = Object.keys(chartRanges).find((key) => chartRanges[key].test(message)) ?? '1M';
  return {
    name: 'render_chart',
    arguments: { symbol, timeframe, label: `${symbol} ${timeframe}` },
  };
}

/**
 * Upper case only, so ordinary words in a message don't count as symbols. A suffix as in BRK.B is
 * included.
 */
const ticker = String.raw`\b[A-Z]{1,5}(?:[.-][A-Z]{1,4})?\b`;
/** A comma is a thousands separator only before three digits. */
const amount = String.raw`\d+(?:,\d{3}(?!\d))*(?:\.\d+)?`;
const cost = String.raw`\s*\$?(?<cost>${amount})`;

/** Matches "AAPL 10 @ 180", "AAPL 10 shares at 180", "MSFT, 5, 420" and "10 shares of NVDA at 120". */
const positionForms = [
  String.raw`(?<symbol>${ticker})\s+(?<quantity>${amount})\s*(?:shares?\s*)?(?:at|@)${cost}`,
  String.raw`(?<symbol>${ticker}),\s*(?<quantity>\d+(?:\.\d+)?),${cost}`,
  String.raw`(?<quantity>${amount}) +(?:shares? +(?:of +)?)?(?<symbol>${ticker})\s+(?:at|@)${cost}`,
].map((form) => new RegExp(form, 'g'));

/**
 * Allows up to twenty other characters before the amount, as in "cash to 50,000". Returns null if
 * no cash is named, which differs from an amount of 0.
 */
function readCash(message) {
  const found = new RegExp(String.raw`(?:\bcash\b|מזומן)\D{0,20}(${amount})`, 'i').exec(message);
  return found ? readAmount(found[1]) : null;
}

export function importPositions({ message }) {
  // Each form searches the whole message, so the matches come grouped by form. Sorting by index
  // restores the order in which the user wrote them.
  const positions = positionForms
    .flatMap((form) => [...message.matchAll(form)])
    .sort((a, b) => a.index - b.index)
    .map(({ groups }) => ({
      symbol: groups.symbol,
      quantity: readAmount(groups.quantity),
      averageCost: readAmount(groups.cost),
      warnings: [],
    }));
  if (!positions.length) return undefined;
  return {
    name: 'draft_simulation_portfolio_import',
    arguments: { positions, cashBalance: readCash(message), readyToConfirm: true },
  };
}

export function removePositions({ message }) {
  // Looks for symbols only after the verb, across line breaks too.
  const named = /(?:\bremove\b|\bdelete\b|הסר|הסיר|מחק)(.*)/is.exec(message)?.[1];
  const symbols = named?.match(new RegExp(ticker, 'g'));
  if (!symbols) return undefined;
  return {
    name: 'remove_simulation_portfolio_positions',
    arguments: { symbols, readyToConfirm: true },
  };
}

export function setCash({ message }) {
  const cashBalance = readCash(message);
  // Compares with null, so that "cash 0" still sets the balance to zero.
  if (cashBalance === null) return undefined;
  return { name: 'set_simulation_cash', arguments: { cashBalance, readyToConfirm: true } };
}
