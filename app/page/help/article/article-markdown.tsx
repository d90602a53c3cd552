/*
 * Turns a help article's Markdown body into React elements with custom headings, paragraphs, links
 * and tables. Raw HTML in the source is skipped, and the tree is sanitized before the renderers
 * below receive it. `classifyLink` sorts the links: an outside address becomes an anchor that
 * opens a new tab, while a link to a heading or another article becomes a button that calls one of
 * the two callbacks in the props. The renderers sit in a module constant and can't see those
 * props, so the link renderer reads them from a context.
 */
import '../../foundation/markdown/markdown.css';
import { Children, createContext, isValidElement, use, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import rehypeSanitize from 'rehype-sanitize';
import remarkGfm from 'remark-gfm';
import { slugifyHeading } from '../article-source';
import type { HelpArticleContent } from '../manifest';
import { classifyLink, toYouTubeEmbedUrl } from './links';

export interface ArticleMarkdownProps {
  content: HelpArticleContent;
  onNavigateArticle: (path: string, anchor: string | null) => void;
  onScrollToSlug: (slug: string) => void;
}

// Passed by context, so that the renderers keep their identity and a video doesn't restart.
const ArticleContext = createContext<ArticleMarkdownProps | null>(null);

/**
 * Flattens children to plain text by descending through element props. A heading `Use **Lab**
 * mode` arrives as string, element, string and gives "Use Lab mode", from which `slugifyHeading`
 * makes `use-lab-mode`. Null and booleans add nothing.
 */
function textOfChildren(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node);
  if (Array.isArray(node)) return node.map(textOfChildren).join('');
  return isValidElement<{ children?: ReactNode }>(node) ? textOfChildren(node.props.children) : '';
}

/** Renders a paragraph with nothing but a video link as a player. */
function detectYouTubeEmbed(children: ReactNode): { src: string; title: string } | null {
  // Blank strings are dropped, so a line break beside the link doesn't count as other content.
  // Real text or a second element lands in `others`.
  const [link, ...others] = Children.toArray(children).filter(
    (child) => typeof child !== 'string' || child.trim(),
  );
  if (others.length > 0 || !isValidElement<{ href?: string }>(link)) return null;
  // The link element hasn't rendered yet, so its address is read from its props. An element
  // without `href`, such as bold text, passes an empty string, which can't be parsed as a URL and
  // gives null.
  const src = toYouTubeEmbedUrl(link.props.href ?? '');
  return src ? { src, title: textOfChildren(link).trim() || 'YouTube video' } : null;
}

function HelpArticleParagraph({ children }: { children?: ReactNode }) {
  const embed = detectYouTubeEmbed(children);
  if (!embed) return <p>{children}</p>;
  return (
    <iframe
      {...embed}
      allow="accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share"
      allowFullScreen
      className="aspect-video w-full rounded-md border border-line"
    />
  );
}

function HelpArticleLink({ href = '', children }: { href?: string; children?: ReactNode }) {
  const article = use(ArticleContext);
  // The sanitizer removes unsafe URLs.
  if (!article || !href.trim()) return children;

  // Relative paths start from the folder of the article on display: in `02-a/01-b.md`, the link
  // `../01-c/02-d.md#top` gives the path `01-c/02-d.md` and the anchor `top`.
  const target = classifyLink(href, article.content.meta.file);
  if (target.kind === 'external') {
    return (
      <a href={target.href} target="_blank" rel="noreferrer">
        {children}
      </a>
    );
  }
  return (
    <button
      type="button"
      onClick={() =>
        target.kind === 'anchor'
          ? article.onScrollToSlug(target.anchor)
          : article.onNavigateArticle(target.path, target.anchor)
      }
      className="text-start text-info underline underline-offset-2"
    >
      {children}
    </button>
  );
}

const components: Components = {
  a: HelpArticleLink,
  p: HelpArticleParagraph,
  // The id is added after sanitizing, so it stays the bare slug that `scrollToSlug` in the article
  // pane looks up.
  h2: ({ children }) => (
    <h2 id={slugifyHeading(textOfChildren(children))} className="mt-8 text-xl text-ink">
      {children}
    </h2>
  ),
  h3: ({ children }) => (
    <h3 id={slugifyHeading(textOfChildren(children))} className="mt-6 text-ink">
      {children}
    </h3>
  ),
  strong: ({ children }) => <strong className="font-semibold text-ink">{children}</strong>,
  table: ({ children }) => (
    <div className="overflow-x-auto text-base [&_:is(th,td)]:whitespace-normal [&_td]:align-top">
      <table>{children}</table>
    </div>
  ),
};

export function ArticleMarkdown(props: ArticleMarkdownProps) {
  return (
    <ArticleContext value={props}>
      <div className="markdown text-lg leading-relaxed text-soft">
        <Markdown
          remarkPlugins={[remarkGfm]}
          rehypePlugins={[rehypeSanitize]}
          components={components}
          skipHtml
        >
          {props.content.body}
        </Markdown>
      </div>
    </ArticleContext>
  );
}
