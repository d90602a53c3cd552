/*
 * Loads one article and shows it in its own scrolling pane, with a breadcrumb above and, for two
 * or more headings, a table of contents at the side. Links in the article come back here: a
 * heading link scrolls the pane, and a file link is looked up in the content and opened through
 * the navigation. An anchor into an article waits in the view store as `pendingAnchor` until that
 * article has loaded, and is then used once.
 */
import { House } from 'lucide-react';
import { useCallback, useEffect, useRef } from 'react';
import { useStore } from '../../foundation/store';
import { classNames } from '../../foundation/ui';
import { ForwardChevron } from '../center/icons';
import { GroupHeading } from '../center/layout';
import { HelpErrorState, HelpLoadingState } from '../center/load-states';
import type { HelpNavigation } from '../center/navigation';
import { useLoaded } from '../center/use-loaded';
import { loadHelpArticle } from '../loader';
import {
  listArticles,
  type HelpArticleMeta,
  type HelpContent,
  type HelpSection,
} from '../manifest';
import type { HelpStrings } from '../strings';
import { HelpArticleView } from './help-article-view';

const HEADING_MARGIN_PX = 16;

/**
 * Moves only the pane. With the heading at 500 and the pane's top at 120, the offset is 380 and
 * the pane scrolls by 364, which leaves the heading 16 pixels below the edge. A missing pane or an
 * unknown slug does nothing.
 */
function scrollToSlug(pane: HTMLElement | null, slug: string): void {
  // An empty slug stops here, because a bare `#` is an invalid selector and would throw. Escaping
  // is needed for slugs such as `2-modes`, since an id selector can't begin with a plain digit.
  const heading = slug && pane?.querySelector(`#${CSS.escape(slug)}`);
  if (!pane || !heading) return;
  const offset = heading.getBoundingClientRect().top - pane.getBoundingClientRect().top;
  pane.scrollBy({ top: offset - HEADING_MARGIN_PX, behavior: 'smooth' });
}

interface ArticlePaneProps {
  navigation: HelpNavigation;
  strings: HelpStrings;
  language: string;
  content: HelpContent;
  /**
   * Must contain the same `article` object that is passed beside it, because the position is found
   * by identity.
   */
  section: HelpSection;
  article: HelpArticleMeta;
}

/** Loads the current article, and shows it with its breadcrumb and table of contents. */
export function ArticlePane(props: ArticlePaneProps) {
  const { navigation, strings, language, content, section, article } = props;
  const pane = useRef<HTMLDivElement>(null);
  const pendingAnchor = useStore(navigation.view, (view) => view.pendingAnchor);
  // Keeps one function per article and language, so that a new identity means there is something
  // else to load.
  const load = useCallback(() => loadHelpArticle(article, language), [article, language]);
  const { value: loaded, error, retry } = useLoaded(load, 'Unable to load this article.');
  // For the first article the position is 0 and `prev` reads index -1, which gives undefined and
  // so no card. The index after the last article works the same way for `next`.
  const position = section.articles.indexOf(article);

  // Has to stay above the anchor effect. When a newly loaded article has a pending anchor, both
  // effects run after the same render in this order; reversed, the jump to the top would undo the
  // scroll to the heading.
  useEffect(() => {
    pane.current?.scrollTo({ top: 0 });
  }, [loaded]);

  // The previous article stays until the next one has loaded, and must not get its anchor.
  useEffect(() => {
    if (!pendingAnchor || loaded?.meta.id !== article.id) return;
    scrollToSlug(pane.current, pendingAnchor);
    // Cleared even if no heading matched. If it stayed set, the next change of `loaded` for the
    // same article would scroll to the anchor again.
    navigation.view.set({ pendingAnchor: null });
  }, [pendingAnchor, loaded, article, navigation]);

  // The path must equal a listed article's `file` exactly. A link to a file that isn't in the
  // content does nothing.
  function openFile(path: string, anchor: string | null) {
    const target = listArticles(content).find(({ file }) => file === path);
    if (target) navigation.openArticle(target.id, anchor);
  }

  return (
    <>
      <div className="flex min-w-0 flex-1 flex-col">
        <Breadcrumb {...props} />
        <div ref={pane} tabIndex={0} className="flex-1 overflow-y-auto -outline-offset-2">
          {error && <HelpErrorState strings={strings} message={error} onRetry={retry} />}
          {!loaded && !error && <HelpLoadingState label={strings.loading} />}
          {loaded && (
            <HelpArticleView
              content={loaded}
              sectionLabel={section.label}
              prev={section.articles[position - 1]}
              next={section.articles[position + 1]}
              locale={language}
              strings={strings}
              onNavigateArticle={openFile}
              onOpenArticle={({ id }) => navigation.openArticle(id)}
              onScrollToSlug={(slug) => scrollToSlug(pane.current, slug)}
            />
          )}
        </div>
      </div>
      {loaded && loaded.meta.headings.length > 1 && (
        <nav
          aria-label={strings.onThisPage}
          className="w-56 shrink-0 overflow-y-auto border-s border-line p-5 max-xl:hidden"
        >
          <GroupHeading>{strings.onThisPage}</GroupHeading>
          {loaded.meta.headings.map(({ level, text, slug }, index) => (
            <button
              key={index}
              type="button"
              onClick={() => scrollToSlug(pane.current, slug)}
              className={classNames(
                'block py-1 text-start text-soft hover:text-ink',
                level === 3 && 'ps-3',
              )}
            >
              {text}
            </button>
          ))}
        </nav>
      )}
    </>
  );
}

/**
 * The section label opens the section's first article, as the breadcrumb has no section page to
 * lead to. If the list were empty, it would open the current article again.
 */
function Breadcrumb({ navigation, strings, section, article }: ArticlePaneProps) {
  const link = 'flex shrink-0 items-center gap-1.5 text-muted hover:text-ink';
  return (
    <div className="flex h-10 shrink-0 items-center gap-2 border-b border-line px-8 text-sm">
      <button type="button" onClick={navigation.goHome} className={link}>
        <House size={13} aria-hidden />
        {strings.help}
      </button>
      <ForwardChevron />
      <button
        type="button"
        onClick={() => navigation.openArticle((section.articles[0] ?? article).id)}
        className={link}
      >
        {section.label}
      </button>
      <ForwardChevron />
      <span className="truncate text-soft">{article.title}</span>
    </div>
  );
}
