export type LinkTarget =
  | { kind: 'article'; path: string; anchor: string | null }
  | { kind: 'anchor'; anchor: string }
  | { kind: 'external'; href: string };

/** The Markdown renderer percent-encodes links, while heading ids keep their Hebrew letters. */
function decodeAnchor(anchor: string): string {
  try {
    return decodeURIComponent(anchor);
  } catch {
    return anchor;
  }
}

/** Paths are relative to the folder of `currentFile`, even if they begin with "/". */
export function classifyLink(address: string, currentFile: string): LinkTarget {
  const href = address.trim();
  if (href.startsWith('#')) return { kind: 'anchor', anchor: decodeAnchor(href.slice(1)) };
  if (/^[a-z][a-z\d+.-]*:/i.test(href)) return { kind: 'external', href };

  const [relativePath = '', anchor] = href.split('#');
  const segments = currentFile.split('/').slice(0, -1);
  for (const segment of relativePath.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment && segment !== '.') segments.push(segment);
  }
  const path = segments.join('/');
  if (!/\.md$/i.test(path)) return { kind: 'external', href };
  return { kind: 'article', path, anchor: anchor ? decodeAnchor(anchor) : null };
}

function findVideoId({ hostname, pathname, searchParams }: URL): string | null | undefined {
  const host = hostname.replace(/^www\./, '').replace(/^m\./, '');
  if (host === 'youtu.be') return pathname.split('/').find(Boolean);
  if (host !== 'youtube.com' && host !== 'youtube-nocookie.com') return null;
  if (pathname === '/watch') return searchParams.get('v');
  return /^\/(?:embed|shorts)\/([^/]+)/.exec(pathname)?.[1];
}

/** Returns the embed URL for a YouTube link, else null. */
export function toYouTubeEmbedUrl(href: string): string | null {
  const id = URL.canParse(href) ? findVideoId(new URL(href)) : null;
  return id && /^[\w-]{11}$/.test(id) ? `https://www.youtube.com/embed/${id}` : null;
}
