import type { BriefingCitation } from '../../shared/research-briefings';

const MAX_CITATIONS = 25;
const markdownLink = /\[([^\]]{1,200})\]\((https?:\/\/[^\s)]+)\)/g;

/** The web links of a Markdown text, each URL once under its first title. */
export function extractBriefingCitations(markdown: string): BriefingCitation[] {
  const citations = new Map<string, BriefingCitation>();
  for (const [, title = '', url = ''] of markdown.matchAll(markdownLink)) {
    if (citations.has(url)) continue;
    const host = URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') : '';
    citations.set(url, { title: title.trim(), url, host });
  }
  return [...citations.values()].slice(0, MAX_CITATIONS);
}
