/*
 * Lays out a loaded article: section label, title and review date on top, then the Markdown body,
 * then cards for the neighbouring articles. It handles the header and the cards itself and passes
 * the remaining props on to `ArticleMarkdown`, whose props type it extends. The review date is
 * formatted for the reader's locale, with fallbacks so that a malformed date or locale still
 * leaves a readable header.
 */
import { ArrowLeft, ArrowRight } from 'lucide-react';
import { toMilliseconds } from '../../../shared/value-readers';
import { formatCalendarDate } from '../../foundation/format';
import { CardButton } from '../center/layout';
import type { HelpArticleMeta } from '../manifest';
import type { HelpStrings } from '../strings';
import { ArticleMarkdown, type ArticleMarkdownProps } from './article-markdown';

/** An invalid date is returned unchanged; an invalid locale falls back to the default. */
function formatReviewDate(date: string, locale: string): string {
  if (toMilliseconds(date) === null) return date;
  try {
    return formatCalendarDate(date, { dateStyle: 'long' }, locale);
  } catch {
    // Intl formatting throws a RangeError for a malformed language tag such as `en_US`, so the
    // second attempt leaves the locale out.
    return formatCalendarDate(date, { dateStyle: 'long' });
  }
}

interface HelpArticleViewProps extends ArticleMarkdownProps {
  sectionLabel: string;
  /** The previous and next article of the section. */
  prev: HelpArticleMeta | undefined;
  next: HelpArticleMeta | undefined;
  locale: string;
  strings: HelpStrings;
  /**
   * Takes an article's metadata from the cards, unlike the inherited `onNavigateArticle`, which
   * takes a file path that must first be looked up.
   */
  onOpenArticle: (article: HelpArticleMeta) => void;
}

export function HelpArticleView(props: HelpArticleViewProps) {
  // `markdown` keeps what isn't named here: the content and the two link callbacks. A prop added
  // for this view must be named too, or it would also travel into the context of
  // `ArticleMarkdown`.
  const { sectionLabel, prev, next, locale, strings, onOpenArticle, ...markdown } = props;
  const { title, lastReviewed } = markdown.content.meta;
  const pagerLabel = 'flex items-center gap-1.5 text-sm text-muted';
  // The next card is fixed to the second column, so it keeps its place on a section's first
  // article, where the previous card is missing. An article with no neighbours gets no footer.
  return (
    <article className="mx-auto max-w-3xl px-8 py-7">
      <header className="mb-5 space-y-1">
        <p className="text-xs font-semibold tracking-wider text-accent uppercase">{sectionLabel}</p>
        <h1 className="text-2xl font-semibold">{title}</h1>
        {lastReviewed && (
          <p className="text-sm text-muted">
            {strings.lastReviewed(formatReviewDate(lastReviewed, locale))}
          </p>
        )}
      </header>
      <ArticleMarkdown {...markdown} />
      {(prev || next) && (
        <footer className="mt-9 grid grid-cols-2 gap-3">
          {prev && (
            <CardButton onClick={() => onOpenArticle(prev)}>
              <span className={pagerLabel}>
                <ArrowLeft size={13} aria-hidden className="rtl:-scale-x-100" />
                {strings.previous}
              </span>
              <span className="font-medium">{prev.title}</span>
            </CardButton>
          )}
          {next && (
            <CardButton onClick={() => onOpenArticle(next)} className="col-start-2 items-end">
              <span className={pagerLabel}>
                {strings.next}
                <ArrowRight size={13} aria-hidden className="rtl:-scale-x-100" />
              </span>
              <span className="text-end font-medium">{next.title}</span>
            </CardButton>
          )}
        </footer>
      )}
    </article>
  );
}
