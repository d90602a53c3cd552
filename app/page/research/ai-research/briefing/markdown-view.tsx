import { memo, type ReactNode } from 'react';
import { BidiText } from '../../../foundation/i18n';
import { classNames, ExternalLink } from '../../../foundation/ui';
import { parseMarkdownBlocks, type MarkdownBlock } from './markdown-blocks';

/** A label has no bracket of its own: thousands of opening ones would hold up the page. */
const inlinePattern = /\[([^[\]]+)\]\((https?:\/\/[^\s)]+)\)|\*\*([^*]+)\*\*|`([^`]+)`/g;

function renderMark([, label, href, bold, code]: RegExpExecArray, key: number): ReactNode {
  if (href) {
    return (
      <ExternalLink key={key} href={href} className="text-info">
        {label}
      </ExternalLink>
    );
  }
  return bold ? (
    <strong key={key} className="font-semibold text-ink">
      {bold}
    </strong>
  ) : (
    <code key={key} dir="ltr" className="rounded-xs bg-track px-1 font-mono text-base">
      {code}
    </code>
  );
}

/** Renders links, bold text and code, without nesting. HTML stays text. */
function renderInlineMarkdown(text: string): ReactNode[] {
  const pieces: ReactNode[] = [];
  let end = 0;
  for (const match of text.matchAll(inlinePattern)) {
    pieces.push(text.slice(end, match.index), renderMark(match, match.index));
    end = match.index + match[0].length;
  }
  return [...pieces, text.slice(end)];
}

const headings = [
  ['h3', 'text-2xl'],
  ['h4', 'text-xl'],
  ['h5', 'text-lg'],
] as const;

function Block({ block, dir }: { block: MarkdownBlock; dir: 'ltr' | 'rtl' }) {
  if (block.kind === 'paragraph') {
    return (
      <BidiText as="p" dir={dir}>
        {renderInlineMarkdown(block.text)}
      </BidiText>
    );
  }
  if (block.kind === 'heading') {
    const [Heading, size] = headings[block.level - 1] ?? headings[2];
    return (
      <BidiText
        as={Heading}
        dir={dir}
        className={classNames('font-semibold text-ink not-first:mt-3', size)}
      >
        {renderInlineMarkdown(block.text)}
      </BidiText>
    );
  }
  const items = block.items.map((item, index) => (
    <BidiText as="li" key={index} dir={dir}>
      {renderInlineMarkdown(item)}
    </BidiText>
  ));
  return block.kind === 'numbers' ? (
    <ol start={block.start} className="list-decimal space-y-1 ps-6">
      {items}
    </ol>
  ) : (
    <ul className="list-disc space-y-1 ps-6">{items}</ul>
  );
}

/** Memoized, since typing in the focus field re-renders the panel around it. */
export const MarkdownView = memo(function MarkdownView(props: { text: string; rtl: boolean }) {
  const dir = props.rtl ? 'rtl' : 'ltr';
  return (
    <article
      dir={dir}
      className="mx-auto flex w-full max-w-3xl flex-col gap-2.5 py-2 text-lg leading-relaxed text-soft"
    >
      {parseMarkdownBlocks(props.text).map((block, index) => (
        <Block key={index} block={block} dir={dir} />
      ))}
    </article>
  );
});
