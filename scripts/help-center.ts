/** Builds `help-center/`, the manifest and articles that the page fetches, from their sources. */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Plugin } from 'vite';
import {
  FRONT_MATTER,
  slugifyHeading,
  stripArticleFrontMatter,
} from '../app/page/help/article-source.ts';
import type { HelpArticleMeta, HelpLanguage } from '../app/page/help/manifest.ts';

const SOURCE_FOLDER = path.resolve(import.meta.dirname, '../app/page/help/content');
const BUNDLE_FOLDER = 'help-center';
/**
 * Counts the ellipsis, so a shortened text keeps at most 197 characters of its own.
 */
const MAX_SUMMARY_LENGTH = 198;
/**
 * Must match the link target written in the articles, or `insertVideo` finds nothing to replace.
 */
const VIDEO_PLACEHOLDER = 'GET_STARTED_VIDEO';

/** `sections.json`. The first language is the default. */
interface Outline {
  languages: HelpLanguage[];
  sections: {
    id: string;
    icon: string;
    texts: Record<string, { label: string; description: string }>;
  }[];
}

function summarize(body: string): string {
  // Blocks are separated by blank lines. Text directly below a heading, without a blank line,
  // belongs to the heading's block and is passed over with it.
  const paragraph = body.split(/\r?\n\s*\n/).find((block) => !block.startsWith('#')) ?? '';
  // Links shrink to their text before the marks go. An underscore is removed only at the edge of a
  // word, so `_IB_PORT_` becomes `IB_PORT`.
  const text = paragraph
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*`]|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, '')
    .replace(/\s+/g, ' ');
  if (text.length <= MAX_SUMMARY_LENGTH) return text;
  return `${text.slice(0, MAX_SUMMARY_LENGTH - 1).trimEnd()}…`;
}

/** Returns an article's manifest entry. `file` is its path inside the language folder. */
export function describeArticle(file: string, text: string): HelpArticleMeta {
  const frontMatter = FRONT_MATTER.exec(text)?.[1] ?? '';
  // Throws on a missing field, so that an incomplete article stops the build instead of reaching
  // the manifest.
  const readField = (pattern: RegExp) => {
    const value = pattern.exec(frontMatter)?.[1];
    if (!value) throw new Error(`The front matter of ${file} has no match for ${pattern}.`);
    return value.trim();
  };
  const body = stripArticleFrontMatter(text);
  // The pattern wants at least one character between the brackets, so `keywords: []` is an error
  // too.
  const keywords = readField(/^keywords:\s*\[([^\]]+)\]/m).split(',');
  // Articles print the words of the screens in bold.
  const labels = [...body.matchAll(/\*\*(.+?)\*\*/g)].map(([, label = '']) => label);
  return {
    id: file.replace(/\.md$/, ''),
    file,
    title: readField(/^title:(.+)/m),
    keywords: [...keywords, ...labels].map((keyword) => keyword.trim()).filter(Boolean),
    summary: summarize(body),
    headings: [...body.matchAll(/^(#{2,3}) +(.+)/gm)].map(([, marks = '', heading = '']) => ({
      level: marks.length,
      text: heading.trim(),
      slug: slugifyHeading(heading),
    })),
    lastReviewed: readField(/^last_reviewed:(.+)/m),
  };
}

/** Without a video, omits the paragraph that links to it. */
function insertVideo(text: string, videoUrl: string | undefined): string {
  // The replacement is a function because `$` has a special meaning in a replacement string and
  // could alter the address.
  if (videoUrl) return text.replace(`(${VIDEO_PLACEHOLDER})`, () => `(${videoUrl})`);
  // Takes the white space after the line as well, so that the neighbouring paragraphs stay one
  // blank line apart.
  return text.replace(new RegExp(`^.*\\(${VIDEO_PLACEHOLDER}\\)\\s*`, 'm'), '');
}

/** Returns the bundle's files by path. */
export function buildHelpBundle(videoUrl?: string): Map<string, string> {
  const read = (file: string) => readFileSync(path.join(SOURCE_FOLDER, file), 'utf8');
  const { languages, sections } = JSON.parse(read('sections.json')) as Outline;
  // The separators and the order depend on the system. Slashes make the paths fit the prefixes
  // tested below, and sorting puts `01-…` before `02-…`, which sets the order of articles in a
  // section.
  const sources = readdirSync(SOURCE_FOLDER, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll(path.sep, '/'))
    .sort();
  const files = new Map(['DEPLOY.md', 'web.config'].map((file) => [file, read(file)]));

  // Does two things: stores the finished text in `files` and returns the entry for the manifest,
  // so both come from the same text.
  function addArticle(code: string, file: string): HelpArticleMeta {
    const text = insertVideo(read(`${code}/${file}`), videoUrl);
    files.set(`${code}/${file}`, text);
    return describeArticle(file, text);
  }

  function addLanguage(code: string) {
    const described = sections.map(({ id, icon, texts }, index) => {
      if (!texts[code]) throw new Error(`The help section ${id} has no texts in "${code}".`);
      // A section's `id` is also its folder name. Articles in a folder that `sections.json`
      // doesn't list are left out of the bundle.
      const articles = sources
        .filter((file) => file.startsWith(`${code}/${id}/`) && file.endsWith('.md'))
        .map((file) => addArticle(code, file.slice(code.length + 1)));
      return { id, icon, ...texts[code], order: index + 1, articles, count: articles.length };
    });
    return {
      articleCount: described.reduce((sum, { count }) => sum + count, 0),
      sections: described,
    };
  }

  // Building `content` also fills `files` through `addArticle`, so the manifest can only be added
  // once this object is complete.
  const manifest = {
    product: 'Nimbrel',
    title: 'Nimbrel Help Center',
    generatedAt: new Date().toISOString(),
    version: 2,
    defaultLanguage: languages[0]?.code,
    languages,
    content: Object.fromEntries(languages.map(({ code }) => [code, addLanguage(code)])),
  };
  return files.set('manifest.json', JSON.stringify(manifest, null, 2));
}

/** Adds the bundle to the page build, and serves it during `npm run dev`. */
export function helpCenter(): Plugin {
  // Set in `configResolved`, which Vite calls before the two hooks that read it.
  let videoUrl: string | undefined;
  return {
    name: 'help-center',
    configResolved({ env }) {
      // A value of only spaces counts as no video, which removes its paragraph.
      videoUrl = (env['VITE_GET_STARTED_VIDEO'] as string | undefined)?.trim();
    },
    generateBundle() {
      for (const [file, source] of buildHelpBundle(videoUrl)) {
        this.emitFile({ type: 'asset', fileName: `${BUNDLE_FOLDER}/${file}`, source });
      }
    },
    configureServer({ middlewares }) {
      // The middleware gets the address without the mount path: `/help-center/en/a.md` arrives as
      // `/en/a.md`, and without its slash it is a key of the bundle.
      middlewares.use(`/${BUNDLE_FOLDER}`, ({ url = '' }, response) => {
        // Built anew for each request, so that an edited article shows after a reload without
        // restarting.
        const text = buildHelpBundle(videoUrl).get(url.slice(1));
        response.writeHead(text ? 200 : 404, { 'content-type': 'text/plain; charset=utf-8' });
        response.end(text);
      });
    },
  };
}
