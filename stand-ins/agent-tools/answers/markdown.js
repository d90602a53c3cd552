/** Answers that the app shows as Markdown. */
import { describeQuote, levelAt, notice } from './facts.js';

/** The headings that the prompt asks for, in order. */
function findHeadings(prompt) {
  // The characters allowed before ## let headings match inside numbered, bulleted or quoted lists.
  // The capture stops at a quote, backtick or parenthesis, so 1. "## Risks (short)" gives Risks.
  // The Set then drops repeats.
  const headings = prompt.matchAll(/^[\s\d.*"'`-]*## +([^"`\n(]+)/gm);
  return [...new Set([...headings].map(([, heading]) => heading.trim()))];
}

function writeSection(heading, facts) {
  const [below, above] = [levelAt(facts, -1), levelAt(facts, 1)];
  // Without a price there are no levels, and the quote's sentence says so itself.
  if (below === null) return describeQuote(facts);
  // The first match decides, so a heading with both long and short gets the long text. At a price
  // of 200 that is above 202, invalid below 198.
  if (/\blong\b|bull/i.test(heading)) return `- Above ${above}\n- Invalid below ${below}`;
  if (/\bshort\b|bear/i.test(heading)) return `- Below ${below}\n- Invalid above ${above}`;
  if (/wait|risk|no-trade/i.test(heading)) return `- Between ${below} and ${above}`;
  return `- ${describeQuote(facts)}`;
}

export function writeMarkdown(prompt, facts) {
  const sections = findHeadings(prompt).map(
    (heading) => `## ${heading}\n${writeSection(heading, facts)}`,
  );
  const sources = facts.sources.slice(0, 5).map(({ title, url }) => `- [${title}](${url})`);
  const parts = [describeQuote(facts), ...sections, sources.join('\n'), notice(facts)];
  // Drops the empty string that an empty list of sources leaves.
  return parts.filter(Boolean).join('\n\n');
}

export function describeCompany(company, prompt, facts) {
  const industry = /SIC classification is: (.+)\.$/.exec(prompt.trim())?.[1];
  const business = industry ? `does business in ${industry}` : 'is traded on the US market';
  return `${company} ${business}. Investors watch its revenue growth and margins. ${notice(facts)}`;
}
