/*
 * Tests the help articles themselves as well as the code that bundles and searches them. One
 * bundle is built from the sources when the file loads, and its manifest is read through the
 * page's own schema, so a mismatch between the two fails before any test runs. The tests then
 * compare the languages with each other, follow the links, and try searches that readers are
 * likely to make.
 */
import { describe, expect, test } from 'vitest';
import { classifyLink } from '../app/page/help/article/links';
import { listArticles, manifestSchema } from '../app/page/help/manifest';
import { searchHelpCenter } from '../app/page/help/search';
import { buildHelpBundle, describeArticle } from './help-center';

const bundle = buildHelpBundle();
const { content } = manifestSchema.parse(JSON.parse(bundle.get('manifest.json')!));
const articlesOf = (language: string) => listArticles(content[language]!);

/** An article's links, each with the position of its target heading. */
function readLinks(language: string, file: string) {
  const text = bundle.get(`${language}/${file}`)!;
  return [...text.matchAll(/\]\(([^)]*)\)/g)].map(([, href = '']) => {
    const link = classifyLink(href, file);
    // An external link only has to parse as a URL; nothing is fetched.
    if (link.kind === 'external') return { from: file, to: href, isBroken: !URL.canParse(href) };
    // A link that isn't to an article, such as a bare anchor, is looked up in the article that
    // contains it.
    const to = link.kind === 'article' ? link.path : file;
    const target = articlesOf(language).find((article) => article.file === to);
    // The position is kept instead of the slug, because slugs come from translated headings and
    // would differ between languages. It is -1 if no heading matches, which counts as broken only
    // when the link has an anchor.
    const heading = target?.headings.findIndex(({ slug }) => slug === link.anchor);
    return { from: file, to, heading, isBroken: !target || (!!link.anchor && heading === -1) };
  });
}

describe.each(['en', 'he'])('the articles in "%s"', (language) => {
  test('are complete', () => {
    // Articles per section, in the order of `sections.json`; they add up to the 18 below, so a new
    // article changes both numbers.
    expect(content[language]?.sections.map(({ count }) => count)).toEqual([3, 3, 7, 1, 1, 3]);
    expect(content[language]?.articleCount).toBe(18);
  });

  test('have at most 450 words', () => {
    const lengths = articlesOf(language).map(({ file }) => {
      // Splitting at the title line leaves the front matter and the title out of the count.
      const [, body = ''] = bundle.get(`${language}/${file}`)!.split(/^# .*$/m);
      return { file, words: body.trim().split(/\s+/).length };
    });
    expect(lengths.filter(({ words }) => words > 450)).toEqual([]);
  });

  test('link only to existing articles and headings', () => {
    const links = articlesOf(language).flatMap(({ file }) => readLinks(language, file));
    // Without this, a pattern that finds no links at all would let the next check pass.
    expect(links).not.toEqual([]);
    expect(links.filter(({ isBroken }) => isBroken)).toEqual([]);
  });

  test('have a video only if the build names one', () => {
    const file = `${language}/01-getting-started/03-your-first-steps.md`;
    const paragraphs = buildHelpBundle('https://youtu.be/abcdefghijk').get(file)!.split('\n\n');
    // Exactly one paragraph may hold the video, and taking it out must give the text of the bundle
    // built without one, to the character.
    const others = paragraphs.filter((text) => !/^\[.+\]\(https:\S+\/abcdefghijk\)$/.test(text));
    expect(others).toHaveLength(paragraphs.length - 1);
    expect(bundle.get(file)).toBe(others.join('\n\n'));
  });
});

test('Hebrew has the same articles, headings and links as English', () => {
  const outline = (language: string) =>
    articlesOf(language).map(({ file, headings }) => ({
      file,
      levels: headings.map(({ level }) => level),
      links: readLinks(language, file),
    }));
  expect(outline('he')).toEqual(outline('en'));
});

test.each([
  ['en', 'stop loss', '02-the-basics/02-staying-in-control'],
  ['en', 'paper', '02-the-basics/01-trading-modes'],
  ['en', 'real money', '02-the-basics/01-trading-modes'],
  ['en', 'api key', '05-brokers-and-data/01-connect-a-broker'],
  ['en', 'not connected', '06-help/02-troubleshooting'],
  ['en', 'backtest', '04-strategies/01-strategy-lab'],
  ['en', 'commission', '03-using-nimbrel/03-portfolio-and-performance'],
  ['en', 'what is a limit order', '06-help/03-glossary'],
  ['en', 'held', '06-help/03-glossary'],
  ['en', 'dismiss', '06-help/03-glossary'],
  ['en', 'watching', '03-using-nimbrel/05-news-and-alerts'],
  ['en', 'momentum', '03-using-nimbrel/01-watch-list'],
  ['he', 'טיוטה', '06-help/03-glossary'],
  ['he', 'סטופ', '02-the-basics/02-staying-in-control'],
  ['he', 'כסף אמיתי', '02-the-basics/01-trading-modes'],
  ['he', 'ברוקר', '05-brokers-and-data/01-connect-a-broker'],
  ['he', 'קניה', '03-using-nimbrel/01-watch-list'],
  ['he', 'התראה', '03-using-nimbrel/05-news-and-alerts'],
])('a search in "%s" for "%s" has %s among its first three results', (language, query, id) => {
  // Only the first three results count, so a change to the ranking or to an article's words can
  // fail a case.
  const results = searchHelpCenter(content[language]!, query, 3);
  expect(results.map(({ article }) => article.id)).toContain(id);
});

// The limit is 198 characters including the ellipsis: 199 letters become 197 and `…`. In the last
// case the cut at 197 ends in a space, which is dropped, so 196 letters remain.
test.each([
  ['marks and links', 'A **bold**\n[link](b.md) to _IB_PORT_.', 'A bold link to IB_PORT.'],
  ['198 characters', 'a'.repeat(198), 'a'.repeat(198)],
  ['199 characters', 'a'.repeat(199), `${'a'.repeat(197)}…`],
  ['a space at the cut', `${'a'.repeat(196)} bcd`, `${'a'.repeat(196)}…`],
])('the summary of a paragraph with %s', (_, paragraph, summary) => {
  // All three fields are needed, because `describeArticle` throws if one is absent.
  const frontMatter = '---\ntitle: A\nkeywords: [a]\nlast_reviewed: 2026-06-22\n---';
  const text = `${frontMatter}\n\n# A\n\n${paragraph}\n\nMore.`;
  expect(describeArticle('a.md', text).summary).toBe(summary);
});
