import './markdown.css';
import { memo } from 'react';
import Markdown, { type Components } from 'react-markdown';
import rehypeSanitize from 'rehype-sanitize';
import remarkGfm from 'remark-gfm';
import { classNames } from '../ui';
import { GlossaryTermButton } from './glossary-term-button';
import { glossaryTerms } from './glossary-terms';
import { isolateSignedFigures } from './isolate-signed-figures';
import { tagGlossaryTerms } from './tag-glossary-terms';

const components: Components = {
  a: ({ href, children }) => (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  ),
  // Loading an image would leak its URL, and whatever an agent put into it, to a third party.
  img: ({ alt }) => alt,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
  dfn: ({ node, children }) => {
    const term = glossaryTerms.find(({ id }) => id === node?.properties['dataGlossaryId']);
    return term ? <GlossaryTermButton term={term}>{children}</GlossaryTermButton> : children;
  },
};

interface MarkdownMessageProps {
  markdown: string;
  className?: string;
  direction?: 'ltr' | 'rtl';
  /** More is to come: a caret follows the text. */
  streaming?: boolean;
  /** Explains the first mention of each trading term. */
  enableGlossary?: boolean;
}

/** Renders an agent's answer. Memoized, so that new messages don't re-render old ones. */
export const MarkdownMessage = memo(function MarkdownMessage({
  markdown,
  className,
  direction = 'ltr',
  streaming = false,
  enableGlossary = false,
}: MarkdownMessageProps) {
  return (
    <div
      dir={direction}
      data-streaming={streaming || undefined}
      className={classNames('markdown', className)}
    >
      <Markdown
        remarkPlugins={[remarkGfm]}
        rehypePlugins={[
          rehypeSanitize,
          ...(enableGlossary ? [tagGlossaryTerms] : []),
          ...(direction === 'rtl' ? [isolateSignedFigures] : []),
        ]}
        components={components}
        skipHtml
      >
        {markdown}
      </Markdown>
    </div>
  );
});
