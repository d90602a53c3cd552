/** Extracts the symbol, its figures and the language from the prompt. */

/** Uppercase words that aren't tickers. */
const capitals = new Set(
  'A AI AND API CASH CSV EMA ET ETF FAQ GET I IB IF JSON MACD NO OR PM AM PNL RSI SMA THE TO USD VWAP YTD'.split(
    ' ',
  ),
);

/** The innermost JSON objects of the prompt, and the quotes around those of extended hours. */
function readRecords(prompt) {
  // Only innermost braces match below, so a quote that holds an extendedHours object would be
  // passed over and the inner object read in its place. Putting null there leaves the quote itself
  // innermost.
  const flat = prompt.replace(/("extendedHours":\s*)\{[^{}]*\}/g, '$1null');
  // Prose in braces matches too. It fails to parse and adds an empty list, which flatMap drops.
  return (flat.match(/\{[^{}]*\}/g) ?? []).flatMap((text) => {
    try {
      return [JSON.parse(text)];
    } catch {
      return [];
    }
  });
}

/** The pretty-printed object below a label; empty if there is none. */
export function readJsonAfter(prompt, label) {
  // With the m and s flags, the match runs from a line that is just an opening brace to the first
  // closing brace at the start of a line. Nested objects are indented, so their braces don't end
  // it early. The last occurrence of the label counts.
  const [json = '{}'] = /^\{$.*?^\}/ms.exec(prompt.split(`\n${label}\n`).at(-1)) ?? [];
  return JSON.parse(json);
}

/**
 * Rejects numeric strings, null, NaN and Infinity, so a value that passes can go straight to
 * toFixed.
 */
export const isNumber = (value) => typeof value === 'number' && Number.isFinite(value);

/**
 * Returns a list of one quote, or an empty one for a record without a symbol or price, so that
 * flatMap in readFacts skips news items and other records.
 */
function readQuote(record) {
  const price = [record.lastPrice, record.price, record.marketPrice, record.last].find(isNumber);
  if (typeof record.symbol !== 'string' || price === undefined) return [];
  const { previousClose } = record;
  // A missing or zero previousClose fails this test, which avoids dividing by it. A price of 102
  // after a close of 100 gives 2. The record's own changePercent, if it is a number, takes
  // precedence over this.
  const change = previousClose > 0 ? (price / previousClose - 1) * 100 : undefined;
  const changePercent = isNumber(record.changePercent) ? record.changePercent : change;
  return [{ symbol: record.symbol.toUpperCase(), price, changePercent }];
}

/**
 * The names are alternatives of a regular expression, separated by "|". Both a JSON key and a
 * prose label match, as in "price": 12.5 or Price (USD): 12.5. The match that comes first in the
 * prompt wins, whatever the order of the names.
 */
function findNumber(prompt, names) {
  const pattern = new RegExp(
    `"?\\b(?:${names})\\b"?(?: [^\\n:"]*)?:\\s*"?(-?\\d+(?:\\.\\d+)?)`,
    'i',
  );
  const found = pattern.exec(prompt)?.[1];
  // Number(undefined) would be NaN, which the callers' tests for undefined would take for a
  // figure.
  return found === undefined ? undefined : Number(found);
}

/** The user's message, which the prompt marks. */
function findMessage(prompt) {
  const marked = /^(?:Latest )?(?:user|follow-up) (?:question|message)[^:\n]*:\s*/im.exec(prompt);
  if (!marked) return '';
  const rest = prompt.slice(marked.index + marked[0].length);
  // The message may contain blank lines. It ends only at one that is followed by a label in
  // capitals with a colon, such as NEWS JSON:.
  return rest.split(/\n\s*\n(?=[A-Z][A-Z &-]+\b[^\n]*:)/)[0].trim();
}

function findSymbol(prompt, message, quotes) {
  const ofMessage = (message.match(/\b[A-Z]{1,5}(?:[.-][A-Z]{1,4})?\b/g) ?? []).filter(
    (word) => !capitals.has(word),
  );
  // A word that has a quote beats an earlier one that has none: if only MSFT is quoted, "Is TSLA
  // better than MSFT" gives MSFT.
  const known = ofMessage.find((word) => quotes.some(({ symbol }) => symbol === word));
  // From the most to the least specific source: the message, then JSON fields, a "symbol:" label
  // and a ticker in parentheses. An empty string means that no symbol was found.
  return (
    known ??
    ofMessage[0] ??
    /"(?:selectedSymbol|symbol)":\s*"([A-Z][\w.-]*)"/i.exec(prompt)?.[1] ??
    /\bsymbol:\s*([A-Z][A-Z.-]*)/i.exec(prompt)?.[1] ??
    /\(([A-Z][A-Z.-]{0,9})\)/.exec(prompt)?.[1] ??
    ''
  ).toUpperCase();
}

export function readFacts(prompt) {
  const records = readRecords(prompt);
  const message = findMessage(prompt);
  const quotes = records.flatMap(readQuote);
  const symbol = findSymbol(prompt, message, quotes);
  const ofSymbol = quotes.filter((candidate) => candidate.symbol === symbol);
  // A symbol can occur in several records. One with a daily change is preferred, even if it comes
  // later.
  const quote = ofSymbol.find(({ changePercent }) => changePercent !== undefined) ?? ofSymbol[0];
  const isSelected = new RegExp(`"(?:selectedSymbol|symbol)":\\s*"${symbol}"`).test(prompt);
  // Without a quote for the symbol, a loose price in the text is accepted only if the symbol is
  // the selected one or the prompt has no quotes at all. Otherwise the number could belong to
  // another stock.
  const price =
    quote?.price ??
    (isSelected || !quotes.length
      ? findNumber(prompt, 'reference price|referencePrice|lastPrice|currentPrice|price|close')
      : undefined);
  // In quotes, the Map keeps one entry per symbol: a later record replaces the earlier one but
  // keeps its place in the order. Positions with a quantity of zero are left out.
  return {
    isHebrew: /\b(?:in|language)\b[^.\n]{0,12}\bHebrew\b/.test(prompt),
    prompt,
    message,
    symbol,
    price,
    changePercent: quote?.changePercent,
    quotes: [...new Map(quotes.map((entry) => [entry.symbol, entry])).values()],
    positions: records.filter(({ quantity, marketValue }) => quantity && isNumber(marketValue)),
    sources: records.filter(({ url, title }) => /^https?:/.test(url) && typeof title === 'string'),
    accountValue: findNumber(prompt, 'netLiquidation'),
    dayResult: findNumber(prompt, 'dailyPnL'),
  };
}

/** The price that is this many percent away, or null without a price. */
export function levelAt({ price }, percent) {
  // Null survives JSON.stringify, whereas a property that is undefined would vanish from the
  // answer.
  if (price === undefined) return null;
  const level = price * (1 + percent / 100);
  // Below 1, two decimals are too coarse: 1% above 0.5 is 0.505. A price of 200 gives 198 at -1
  // percent.
  return Number(level.toFixed(level < 1 ? 4 : 2));
}

export function formatPercent(percent) {
  // The sign is written apart from the digits, so that a rise gets a plus: 1.5 becomes +1.50% and
  // zero +0.00%.
  return `${percent < 0 ? '-' : '+'}${Math.abs(percent).toFixed(2)}%`;
}

export const say = ({ isHebrew }, english, hebrew) => (isHebrew ? hebrew : english);

/** A Markdown table. The first row is its header. */
export function writeTable([header, ...rows]) {
  return [header, header.map(() => '---'), ...rows]
    .map((row) => `| ${row.join(' | ')} |`)
    .join('\n');
}

/** Marks every answer as made up by the demo. */
export function notice({ isHebrew }) {
  return isHebrew
    ? 'זוהי תשובת ההדגמה: היא חושבה מהנתונים שעל המסך, בלי מודל בינה מלאכותית.'
    : "This is the demo's answer: calculated from the figures on your screen, without an AI model.";
}

/** One sentence with the symbol's price and daily change. */
export function describeQuote({ isHebrew, symbol, price, changePercent }) {
  if (!symbol) return isHebrew ? 'לא נבחר סימול.' : 'No symbol is selected.';
  if (price === undefined) {
    return isHebrew ? `אין כאן מחיר עבור ${symbol}.` : `${symbol} has no price here.`;
  }
  const trade = isHebrew ? `${symbol} נסחרת במחיר ${price}` : `${symbol} trades at ${price}`;
  if (changePercent === undefined) return `${trade}.`;
  const day = formatPercent(changePercent);
  return isHebrew ? `${trade}, שינוי יומי ${day}.` : `${trade}, ${day} on the day.`;
}

const dollars = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

export function describeAccount({ isHebrew, accountValue, dayResult }) {
  // Only undefined counts as missing, so an account worth zero is still described.
  if (accountValue === undefined) {
    return isHebrew ? 'אין כאן נתוני חשבון.' : 'There are no account figures here.';
  }
  const worth = dollars.format(accountValue);
  const value = isHebrew ? `שווי החשבון: ${worth}` : `Your account is worth ${worth}`;
  if (dayResult === undefined) return `${value}.`;
  const pnl = dollars.format(dayResult);
  return isHebrew ? `${value}, רווח והפסד יומי: ${pnl}.` : `${value}; today's P&L is ${pnl}.`;
}
