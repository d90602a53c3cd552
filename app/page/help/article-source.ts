/** Parses an article's Markdown source. Shared by the page and the content build. */

export const FRONT_MATTER = /^---\r?\n([^]*?)\r?\n---(?:\r?\n|$)/;

/** Returns the article's body: the text without front matter and title line. */
export function stripArticleFrontMatter(text: string): string {
  return text
    .replace(/^\uFEFF/, '')
    .replace(FRONT_MATTER, '')
    .replace(/^\s*\n/, '')
    .replace(/^#[^\S\r\n]+.+/, '')
    .trim();
}

/** Returns a heading's anchor. Keeps letters of every script. */
export function slugifyHeading(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s-]/gu, '')
    .trim()
    .replace(/[\s-]+/g, '-');
}
