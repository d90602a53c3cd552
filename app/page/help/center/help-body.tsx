/*
 * Chooses what the help center shows from the state in the navigation's view store. A query comes
 * before an open article, and the home page appears when neither applies. The store holds just the
 * article's id; the article and its section are looked up in the content on each render, so
 * content in another language replaces them while the id stays the same.
 */
import { useMemo } from 'react';
import { useStore } from '../../foundation/store';
import { ArticlePane } from '../article/article-pane';
import { listArticles, type HelpArticleMeta, type HelpContent } from '../manifest';
import { searchHelpCenter } from '../search';
import type { HelpStrings } from '../strings';
import { HelpCenterHome } from './help-center-home';
import { HelpCenterSidebar } from './help-center-sidebar';
import { HelpSearchResults } from './help-search-results';
import type { HelpNavigation } from './navigation';

interface HelpBodyProps {
  navigation: HelpNavigation;
  strings: HelpStrings;
  language: string;
  content: HelpContent;
}

/** The sidebar, and next to it the search results, an article or the home page. */
export function HelpBody({ navigation, strings, language, content }: HelpBodyProps) {
  const { query, articleId, areTopicsOpen } = useStore(navigation.view);
  // Toggling the topics or opening an article doesn't repeat the search; a new query or other
  // content does.
  const results = useMemo(() => searchHelpCenter(content, query), [content, query]);
  // An id that the content doesn't have leaves `article` and `section` undefined, which leads to
  // the home page.
  const article = listArticles(content).find(({ id }) => id === articleId);
  // Compares by reference, so `listArticles` has to return the very objects that the sections
  // hold.
  const section = article && content.sections.find(({ articles }) => articles.includes(article));
  const onOpenArticle = ({ id }: HelpArticleMeta) => navigation.openArticle(id);

  // This element is placed twice below, for wide screens and for the overlay. React mounts each
  // separately, so each keeps its own set of expanded sections.
  const sidebar = (
    <HelpCenterSidebar
      content={content}
      strings={strings}
      onOpenArticle={onOpenArticle}
      currentArticleId={article?.id}
      currentSectionId={section?.id}
      onGoHome={navigation.goHome}
    />
  );

  // Called as a plain function. Used as a component, it would be a new type on each render, and
  // React would remount the pane and lose its scroll position.
  function renderPane() {
    // The key scrolls to the top for each new query.
    if (query)
      return (
        <HelpSearchResults
          key={query}
          strings={strings}
          query={query}
          results={results}
          onOpenArticle={onOpenArticle}
        />
      );
    if (!article || !section)
      return <HelpCenterHome content={content} strings={strings} onOpenArticle={onOpenArticle} />;
    // Has no key, so the pane stays mounted from one article to the next and can keep the old one
    // visible during loading.
    return (
      <ArticlePane
        navigation={navigation}
        strings={strings}
        language={language}
        content={content}
        section={section}
        article={article}
      />
    );
  }

  return (
    <div className="relative flex min-h-0 flex-1">
      <div className="flex max-lg:hidden">{sidebar}</div>
      {areTopicsOpen && (
        <div className="absolute inset-0 z-20 flex lg:hidden">
          {sidebar}
          <div
            className="flex-1 bg-bar/70"
            onClick={() => navigation.view.set({ areTopicsOpen: false })}
          />
        </div>
      )}
      {renderPane()}
    </div>
  );
}
