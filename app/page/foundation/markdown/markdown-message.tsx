import './markdown.css';
import { Fragment, memo } from 'react';
import { classNames } from '../ui';
import { renderSections } from './render-sections';

interface MarkdownMessageProps {
  markdown: string;
  className?: string;
  direction?: 'ltr' | 'rtl';
  /** Shows a caret after the text while it is still streaming. */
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
      {renderSections(markdown, { direction, enableGlossary, streaming }).map((section, index) => (
        <Fragment key={index}>{section}</Fragment>
      ))}
    </div>
  );
});
