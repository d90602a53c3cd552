/** A research briefing written from the data that the research page sends. */
import { describeQuote, formatPercent, isNumber, notice, readJsonAfter } from './facts.js';

/**
 * Rounds to whole millions: 1,234,567,890 becomes $1,235M.
 */
const formatMillions = (dollars) => `$${Math.round(dollars / 1e6).toLocaleString('en-US')}M`;

export function writeResearchBriefing(facts, prompt) {
  const { isHebrew } = facts;
  const say = (english, hebrew) => (isHebrew ? hebrew : english);
  const context = readJsonAfter(prompt, 'Context JSON:');
  // The symbol of the page's data takes precedence over the one guessed from the prompt.
  const { symbol = facts.symbol, symbolSnapshot, companyProfile, fundamentals } = context;
  const quarter = fundamentals?.latestQuarter ?? {};
  const closes = (context.signalBars ?? []).map(({ close }) => close).filter(isNumber);
  // Without closes these are the strings "Infinity" and "-Infinity". They are never shown, because
  // the sentence that uses them requires at least two closes.
  const [low, high] = [Math.min(...closes), Math.max(...closes)].map((price) => price.toFixed(2));
  // Gives false for a value that isn't a number, and the filter below removes that line.
  const figure = (label, value, format) => isNumber(value) && `- ${label}: ${format(value)}`;
  // Entries without a url are dropped before the cut, so they don't use up any of the four places.
  const links = (entries, titleOf) =>
    (entries ?? [])
      .filter(({ url }) => url)
      .slice(0, 4)
      .map((entry) => `- [${titleOf(entry)}](${entry.url})`);

  // Each heading maps to its candidate lines, in the order in which they are shown. The quote's
  // null values are turned into undefined, the only value that describeQuote treats as missing.
  const sections = {
    [say('Summary', 'תקציר')]: [
      describeQuote({
        isHebrew,
        symbol,
        price: symbolSnapshot?.lastPrice ?? undefined,
        changePercent: symbolSnapshot?.changePercent ?? undefined,
      }),
    ],
    [say('The business', 'העסק')]: [
      [companyProfile?.name, companyProfile?.sicDescription].filter(Boolean).join(': '),
    ],
    [say('Recent developments', 'התפתחויות אחרונות')]: links(context.news, ({ title }) => title),
    [say('Financials', 'נתונים כספיים')]: [
      figure(
        say('Quarterly revenue', 'הכנסות ברבעון'),
        quarter.revenue?.latest?.value,
        formatMillions,
      ),
      figure(say('Year over year', 'לעומת אשתקד'), quarter.revenueChangePct, formatPercent),
      figure(say('Net margin', 'שיעור הרווח הנקי'), quarter.netMarginPct, formatPercent),
      ...links(context.recentFilings, ({ form, filingDate }) => `${form}, ${filingDate}`),
    ],
    [say('Price action', 'תנועת המחיר')]: [
      closes.length > 1 &&
        say(
          `The last ${closes.length} bars closed between ${low} and ${high}.`,
          `${closes.length} הנרות האחרונים נסגרו בין ${low} ל-${high}.`,
        ),
    ],
  };
  // A list with nothing but its heading has a length of 1, so sections without data disappear.
  const written = Object.entries(sections)
    .map(([heading, lines]) => [`## ${heading}`, ...lines.filter(Boolean)])
    .filter((lines) => lines.length > 1)
    .map((lines) => lines.join('\n'));
  return [...written, notice(facts)].join('\n\n');
}
