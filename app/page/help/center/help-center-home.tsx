/*
 * Shows the start page of the help center: a greeting, shortcuts to popular articles and a card
 * for each section. Both kinds of shortcut end in `onOpenArticle` with an article taken from the
 * given content, so titles and targets follow the language of that content.
 */
import { ArrowRight } from 'lucide-react';
import { Button } from '../../foundation/ui';
import { listArticles, type HelpArticleMeta, type HelpContent } from '../manifest';
import type { HelpStrings } from '../strings';
import { ForwardChevron, SectionIcon } from './icons';
import { CardButton, GroupHeading, ScrollPane } from './layout';

/**
 * The order here is the order on the page. Each entry must equal an article's `id` in the content
 * to appear.
 */
const popularHelpArticleIds = [
  '01-getting-started/01-what-is-nimbrel',
  '01-getting-started/03-your-first-steps',
  '02-the-basics/01-trading-modes',
  '02-the-basics/02-staying-in-control',
  '04-strategies/01-strategy-lab',
  '06-help/01-faq',
];

interface HelpCenterHomeProps {
  content: HelpContent;
  strings: HelpStrings;
  /**
   * A section card passes the section's first article, since there is no page for a section
   * itself. The card of a section without articles does nothing when clicked.
   */
  onOpenArticle: (article: HelpArticleMeta) => void;
}

export function HelpCenterHome({ content, strings, onOpenArticle }: HelpCenterHomeProps) {
  const articles = listArticles(content);
  // Goes through the ids and not the articles, which keeps the order of the list above. An id
  // without an article gives an empty array, which `flatMap` drops: if four of the six ids exist,
  // four buttons appear, and if none does, the whole block is left out.
  const popular = popularHelpArticleIds.flatMap((id) =>
    articles.filter((article) => article.id === id),
  );

  // The numbers in the introduction and on the cards are `articleCount` and `count` from the
  // content; they aren't counted from the article lists here.
  return (
    <ScrollPane>
      <h1 className="text-2xl font-semibold">{strings.howCanWeHelp}</h1>
      <p className="mt-2 text-lg text-soft">{strings.homeIntro(content.articleCount)}</p>
      {popular.length > 0 && (
        <section className="mt-7">
          <GroupHeading>{strings.popular}</GroupHeading>
          <div className="flex flex-wrap gap-2">
            {popular.map((article) => (
              <Button
                key={article.id}
                icon={<ArrowRight size={13} aria-hidden className="text-muted rtl:-scale-x-100" />}
                onClick={() => onOpenArticle(article)}
                className="flex-row-reverse"
              >
                {article.title}
              </Button>
            ))}
          </div>
        </section>
      )}
      <section className="mt-7">
        <GroupHeading>{strings.browse}</GroupHeading>
        <div className="grid gap-3 sm:grid-cols-2">
          {content.sections.map(({ id, icon, label, description, count, articles: [first] }) => (
            <CardButton key={id} onClick={() => first && onOpenArticle(first)}>
              <span className="flex items-center gap-2 text-accent">
                <SectionIcon name={icon} />
                <span className="text-lg font-semibold text-ink">{label}</span>
                <ForwardChevron />
              </span>
              <span className="flex-1 text-soft">{description}</span>
              <span className="text-sm text-muted">{strings.articleCount(count)}</span>
            </CardButton>
          ))}
        </div>
      </section>
    </ScrollPane>
  );
}
