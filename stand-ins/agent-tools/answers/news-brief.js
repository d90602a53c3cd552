/**
 * The summary of the news feed, and Hebrew translations of the sentences published by
 * `stand-ins/news`.
 */
import { notice, readJsonAfter } from './facts.js';

const HEADLINES_PER_SECTION = 3;

/**
 * "Apple (AAPL) rises 1.25% to $190.10" gives AAPL, rises, 1.25 and 190.10. The whole title must
 * match.
 */
const priceMove = /^.*\(([A-Z.-]+)\) (rises|falls) ([\d.]+)% to \$([\d.]+)$/;

/** Parses a headline of the demo; undefined for any other. */
function readPriceMove(title) {
  const [, symbol, verb, percent, price] = priceMove.exec(title) ?? [];
  // The percent has no sign, as isUp holds the direction. The price stays a string, since a number
  // would lose the last zero of 190.10.
  return symbol && { symbol, isUp: verb === 'rises', percent: Number(percent), price };
}

export function translateHeadline(title) {
  const move = readPriceMove(title);
  if (!move) return `כותרת במקור: ${title}`;
  const verb = move.isUp ? 'עולה' : 'יורדת';
  return `${move.symbol} ${verb} ב-${move.percent.toFixed(2)}% למחיר של ${move.price} דולר`;
}

function translateSummary(summary) {
  const close = /previous close was \$(\d+\.\d+)/.exec(summary)?.[1];
  return close ? `שער הסגירה הקודם היה ${close} דולר. חדשות הדגמה, ממחירים מדומים.` : '';
}

/** The largest moves first, one per symbol; then headlines without a move. */
export function rankHeadlines(headlines) {
  const bySubject = new Map();
  for (const headline of headlines) {
    const move = readPriceMove(headline.title);
    const subject = move?.symbol ?? headline.title;
    // The first headline of a symbol wins, and later ones are dropped. Headlines without a move
    // are told apart by title.
    if (!bySubject.has(subject)) bySubject.set(subject, { ...headline, move });
  }
  // Rises and falls compete by size alone. A headline without a move counts as zero and so goes
  // last, and ties keep the feed's order because the sort is stable.
  return [...bySubject.values()].sort((a, b) => (b.move?.percent ?? 0) - (a.move?.percent ?? 0));
}

function writeBrief(headlines, isHebrew) {
  const ranked = rankHeadlines(headlines);
  const titleOf = ({ title }) => (isHebrew ? translateHeadline(title) : title);
  const sections = [
    [isHebrew ? 'עולות' : 'Gainers', ({ move }) => move?.isUp === true],
    [isHebrew ? 'יורדות' : 'Decliners', ({ move }) => move?.isUp === false],
    [isHebrew ? 'חדשות נוספות' : 'Other news', ({ move }) => !move],
  ].flatMap(([label, belongs]) => {
    const bullets = ranked
      .filter(belongs)
      .slice(0, HEADLINES_PER_SECTION)
      .map((headline) => `- ${titleOf(headline)} (${headline.source})`);
    // An empty section vanishes together with its label.
    return bullets.length ? [[`## ${label}`, ...bullets].join('\n')] : [];
  });
  // The top headline opens the brief and appears again in its section. Without headlines, just the
  // notice is left.
  return [...ranked.slice(0, 1).map(titleOf), ...sections, notice({ isHebrew })].join('\n\n');
}

/**
 * Writes both languages whatever the prompt's own language is, so the facts aren't needed.
 */
export function briefTheNews(_facts, prompt) {
  const { headlines = [], translate = [] } = readJsonAfter(prompt, 'News JSON:');
  return {
    overviewMarkdown: writeBrief(headlines, false),
    overviewMarkdownHe: writeBrief(headlines, true),
    translations: translate.map(({ id, title, summary }) => ({
      id,
      titleHe: translateHeadline(title),
      summaryHe: translateSummary(summary),
    })),
  };
}
