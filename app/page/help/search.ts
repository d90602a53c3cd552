/** Weighted substring search over the manifest. Article bodies aren't searched. */
import type { HelpArticleMeta, HelpContent, HelpHeading, HelpSection } from './manifest';

export interface HelpSearchResult {
  article: HelpArticleMeta;
  sectionId: string;
  sectionLabel: string;
  score: number;
  matchedHeading: HelpHeading | undefined;
}

/**
 * Joining the keywords and splitting them again turns the phrase "stop loss" into the tokens
 * "stop" and "loss", while the joined text still allows partial matches such as "sto".
 */
function toSearchEntry(section: HelpSection, article: HelpArticleMeta) {
  const keywordsLc = article.keywords.join(' ').toLowerCase();
  return {
    titleLc: article.title.toLowerCase(),
    keywordsLc,
    keywordTokens: new Set(keywordsLc.split(/\s+/)),
    summaryLc: article.summary.toLowerCase(),
    sectionLc: section.label.toLowerCase(),
    headings: article.headings.map((heading) => ({ heading, textLc: heading.text.toLowerCase() })),
  };
}

/**
 * Title and keywords each count once, by their best kind of match; summary, section and heading
 * add to that. The most a word can earn is 100 + 32 + 8 + 6 + 12 = 158.
 */
function scoreHelpArticle(entry: ReturnType<typeof toSearchEntry>, token: string) {
  let score = 0;
  if (entry.titleLc === token) score += 100;
  else if (entry.titleLc.startsWith(token)) score += 45;
  else if (entry.titleLc.includes(token)) score += 26;

  if (entry.keywordTokens.has(token)) score += 32;
  else if (entry.keywordsLc.includes(token)) score += 14;

  if (entry.summaryLc.includes(token)) score += 8;
  if (entry.sectionLc.includes(token)) score += 6;

  // Only the first matching heading counts, so an article with many headings gains nothing from
  // repetition.
  const heading = entry.headings.find(({ textLc }) => textLc.includes(token))?.heading;
  return { score: heading ? score + 12 : score, heading };
}

/**
 * Returns the articles that match all words, best first; if there are none, those that match some.
 */
export function searchHelpCenter(
  content: HelpContent,
  query: string,
  limit = 24,
): HelpSearchResult[] {
  // A repeated word stays in the list and counts again.
  const tokens = query.toLowerCase().split(/\s+/).filter(Boolean);
  const strict: HelpSearchResult[] = [];
  const partial: HelpSearchResult[] = [];
  for (const section of content.sections) {
    for (const article of section.articles) {
      // Built anew for each search, so keywords added to the articles after loading are found.
      const entry = toSearchEntry(section, article);
      const matches = tokens.map((token) => scoreHelpArticle(entry, token));
      const score = matches.reduce((sum, match) => sum + match.score, 0);
      // Must come before `every`, which is true for an empty list: a blank query would otherwise
      // return all articles.
      if (score === 0) continue;
      (matches.every((match) => match.score > 0) ? strict : partial).push({
        article,
        sectionId: section.id,
        sectionLabel: section.label,
        score,
        matchedHeading: matches.find(({ heading }) => heading)?.heading,
      });
    }
  }
  // A single full match hides the partial ones, even those with a higher score. The limit applies
  // after sorting, so it cuts off the weakest.
  return (strict.length > 0 ? strict : partial)
    .sort((a, b) => b.score - a.score || a.article.title.localeCompare(b.article.title))
    .slice(0, limit);
}
