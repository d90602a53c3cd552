import './markdown.css';
import { Fragment, memo } from 'react';
import { renderSections } from './render-sections';

interface MarkdownMessageProps {
  markdown: string;
  direction?: 'ltr' | 'rtl';
  /** Shows a caret after the text while it is still streaming. */
  streaming?: boolean;
}

/**
 * Renders an agent's answer, and explains the first mention of each trading term. Memoized, so that
 * new messages don't re-render old ones.
 */
export const MarkdownMessage = memo(function MarkdownMessage({
  markdown,
  direction = 'ltr',
  streaming = false,
}: MarkdownMessageProps) {
  return (
    <div dir={direction} data-streaming={streaming || undefined} className="markdown">
      {renderSections(markdown, { direction, streaming }).map((section, index) => (
        <Fragment key={index}>{section}</Fragment>
      ))}
    </div>
  );
});
