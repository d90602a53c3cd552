/*
 * Lists the articles found for a query as cards, below a line with their number. With no results,
 * the line says so and a box with an explanation follows. The search itself runs in the parent,
 * which passes the query and its results together.
 */
import { SearchX } from 'lucide-react';
import { EmptyState } from '../../foundation/ui';
import type { HelpArticleMeta } from '../manifest';
import type { HelpSearchResult } from '../search';
import type { HelpStrings } from '../strings';
import { CardButton, ScrollPane } from './layout';

interface HelpSearchResultsProps {
  strings: HelpStrings;
  query: string;
  results: HelpSearchResult[];
  /**
   * Receives the article alone, so a result with a matched heading opens the article without an
   * anchor to that heading.
   */
  onOpenArticle: (article: HelpArticleMeta) => void;
}

export function HelpSearchResults({
  strings,
  query,
  results,
  onOpenArticle,
}: HelpSearchResultsProps) {
  const count = results.length > 0 ? strings.resultsCount(results.length) : strings.noResults;
  // `role="status"` lets screen readers announce the new count while the focus stays in the search
  // field. `bdi` isolates the query, so a Hebrew query in an English sentence doesn't reorder the
  // text around it, and `whitespace-pre` shows its spaces as typed. A matched heading follows the
  // section label, as in "Strategies › Risk".
  return (
    <ScrollPane>
      <p role="status" className="mb-4 overflow-hidden text-ellipsis whitespace-pre text-soft">
        {count} {strings.forQuery} “<bdi>{query}</bdi>”
      </p>
      {results.length === 0 && (
        <EmptyState
          icon={<SearchX size={18} />}
          title={strings.noResultsTitle}
          className="rounded-md border border-line"
        >
          {strings.noResultsBody}
        </EmptyState>
      )}
      <ul className="space-y-2">
        {results.map(({ article, sectionLabel, matchedHeading }) => (
          <li key={article.id}>
            <CardButton onClick={() => onOpenArticle(article)}>
              <span className="w-full truncate text-sm text-muted">
                {sectionLabel}
                {matchedHeading && ` › ${matchedHeading.text}`}
              </span>
              <span className="text-lg font-semibold">{article.title}</span>
              {article.summary && <span className="line-clamp-2 text-soft">{article.summary}</span>}
            </CardButton>
          </li>
        ))}
      </ul>
    </ScrollPane>
  );
}
