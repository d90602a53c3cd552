/*
 * Tests the help center's logic without rendering anything: cleaning of article text, links,
 * choice of language, search ranking and the loader. The search tests compare exact scores, so a
 * change of any weight involved shows up here. The loader tests replace `fetch` and `localStorage`
 * with stubs and create a new loader each, so that no cached load passes from one test to the
 * next.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { slugifyHeading, stripArticleFrontMatter } from './article-source';
import { classifyLink, toYouTubeEmbedUrl } from './article/links';
import { createHelpLoader } from './loader';
import { resolveHelpLanguage, type HelpArticleMeta, type HelpCenterManifest } from './manifest';
import { searchHelpCenter } from './search';

/**
 * The title also serves as the ID and the file name, so `article('faq')` is the file `faq.md`.
 */
const article = (title: string, fields: Partial<HelpArticleMeta> = {}): HelpArticleMeta => ({
  id: title,
  file: `${title}.md`,
  title,
  keywords: [],
  summary: '',
  headings: [],
  lastReviewed: '2026-06-22',
  ...fields,
});
const contentOf = (...articles: HelpArticleMeta[]) => ({
  articleCount: articles.length,
  sections: [{ id: '01', label: 'Basics', icon: '', description: '', articles, count: 0 }],
});
const manifest: HelpCenterManifest = {
  defaultLanguage: 'en',
  languages: [{ code: 'en', label: 'English', nativeLabel: 'English', dir: 'ltr' }],
  content: { en: contentOf(article('faq')) },
};

// The first case has a byte order mark and Windows line ends. In the second, a later `---` is a
// rule in the body and must survive. In the third, `#A` without a space is not a title.
test.each([
  ['\uFEFF---\r\ntitle: A\r\n---\r\n\r\n# A\r\n\r\nBody\r\n', 'Body'],
  ['\n\n# A\nBody\n\n---\n\nMore', 'Body\n\n---\n\nMore'],
  ['#A\nBody', '#A\nBody'],
])('strips front matter and title from %j', (text, body) =>
  expect(stripArticleFrontMatter(text)).toBe(body),
);

// Punctuation, backticks and underscores vanish, Hebrew letters stay, and " - " leaves a single
// hyphen.
test.each([
  ["What's new?", 'whats-new'],
  ['A & `B_c`', 'a-bc'],
  ['שלב 1: חיבור - Alpaca', 'שלב-1-חיבור-alpaca'],
])('slugifies the heading "%s"', (text, slug) => expect(slugifyHeading(text)).toBe(slug));

// Paths are resolved against the folder of the current article, here `06-help`, even with a
// leading slash. Anchors are percent-decoded and end at a second `#`; one that can't be decoded,
// such as `100%`, is kept as it is.
test.each([
  ['../04-lab/01-lab.md', { kind: 'article', path: '04-lab/01-lab.md', anchor: null }],
  ['/02.MD#%D7%90#x', { kind: 'article', path: '06-help/02.MD', anchor: 'א' }],
  ['#%D7%90', { kind: 'anchor', anchor: 'א' }],
  ['#100%', { kind: 'anchor', anchor: '100%' }],
  ['https://a.example/b.md', { kind: 'external', href: 'https://a.example/b.md' }],
  ['guide.pdf', { kind: 'external', href: 'guide.pdf' }],
])('classifies the link %s', (href, target) =>
  expect(classifyLink(href, '06-help/01.md')).toEqual(target),
);

// A video needs a known host and an ID of 11 characters: the fourth link has only 10, the fifth
// has another host, and the last is an ID without a link.
test.each([
  ['https://youtu.be/abcdefghijk', true],
  ['https://m.youtube.com/watch?v=abcdefghijk', true],
  ['https://www.youtube-nocookie.com/embed/abcdefghijk?rel=0', true],
  ['https://youtube.com/watch?v=abcdefghij', false],
  ['https://youtube.com.example/embed/abcdefghijk', false],
  ['abcdefghijk', false],
])('for %s, toYouTubeEmbedUrl finds a video: %s', (href, isVideo) => {
  expect(toYouTubeEmbedUrl(href)).toBe(
    isVideo ? 'https://www.youtube.com/embed/abcdefghijk' : null,
  );
});

// Each object inherits `constructor`, so a plain property lookup in the manifest's content would
// take it for a language.
test.each(['he', 'constructor'])(
  'the language "%s" without content falls back to the default',
  (code) => {
    expect(resolveHelpLanguage(manifest, code)).toBe('en');
  },
);

// "charts" gives the article Charts 100 for the equal title and 32 for the keyword. "loss loss"
// counts 32 + 12 twice. For "stop live" no article has both words, so partial matches are listed.
// Equal scores are ordered by title.
test.each([
  ['CHARTS', ['Charts 132', 'Live charts 26', 'Orders 8']],
  ['loss loss', ['Orders 88']],
  ['sto', ['Orders 14']],
  ['charts live', ['Live charts 71']],
  ['stop live', ['Live charts 45', 'Orders 32']],
  ['basics', ['Charts 6', 'Live charts 6', 'Orders 6']],
  ['  ', []],
  ['(*[', []],
])('ranks the search results for "%s"', (query, expected) => {
  const content = contentOf(
    article('Orders', {
      keywords: ['stop loss'],
      summary: 'From charts.',
      headings: [{ level: 2, text: 'Limit a loss', slug: '' }],
    }),
    article('Live charts'),
    article('Charts', { keywords: ['charts'] }),
  );
  const results = searchHelpCenter(content, query);
  expect(results.map(({ article, score }) => `${article.title} ${score}`)).toEqual(expected);
});

describe('help loader', () => {
  // Puts back the real `fetch` and `localStorage`, even after a failed test.
  afterEach(() => vi.unstubAllGlobals());

  /** Like the app's server, returns the entry document for missing files. */
  function serve(files: Record<string, string>, baseUrl: string | null = null): string[] {
    // The caller gets this same array, so it sees later requests too and can empty it between
    // steps.
    const requested: string[] = [];
    vi.stubGlobal('localStorage', { getItem: () => baseUrl });
    vi.stubGlobal('fetch', async (url: string) => {
      requested.push(url);
      // A missing file is recognized by its type alone: the status of the stub's response is 200
      // in both cases.
      const type = url in files ? 'text/plain' : 'text/html; charset=utf-8';
      return new Response(files[url] ?? '<html>', { headers: { 'content-type': type } });
    });
    return requested;
  }

  test('shares pending and finished loads, and retries failed ones', async () => {
    const files: Record<string, string> = {};
    const requested = serve(files);
    const { loadHelpArticle } = createHelpLoader();
    const load = () => loadHelpArticle(article('faq'), 'en');
    await expect(load()).rejects.toThrow('Request failed (404) for /help-center/en/faq.md');
    files['/help-center/en/faq.md'] = '# FAQ\nAnswers';
    expect(await Promise.all([load(), load()])).toMatchObject([
      { body: 'Answers' },
      { body: 'Answers' },
    ]);
    // One request for the failed load, and one shared by the two parallel loads.
    expect(requested).toHaveLength(2);
  });

  // A broken manifest moves the loader to the bundled content, so the article is requested only
  // there. With a valid one the hosted server is tried first, and the bundled file follows when
  // the article is missing.
  test.each([
    ['broken', '{"languages":[],"content":{"en":{}}}', []],
    ['incomplete', JSON.stringify(manifest), ['https://help.example/en/faq.md']],
  ])(
    'falls back to the bundled content when the hosted content is %s',
    async (_, hosted, tried) => {
      const requested = serve(
        {
          'https://help.example/manifest.json': hosted,
          '/help-center/manifest.json': JSON.stringify(manifest),
          '/help-center/en/faq.md': 'Answers',
        },
        ' https://help.example/// ',
      );
      const loader = createHelpLoader();
      expect(await loader.loadHelpManifest()).toEqual(manifest);
      // Drops the manifest requests, so that only those for the article are compared.
      requested.length = 0;
      await loader.loadHelpArticle(article('faq'), 'en');
      expect(requested).toEqual([...tried, '/help-center/en/faq.md']);
    },
  );
});
