import { createStore } from '../../foundation/store';

interface HelpView {
  /** The language selected in the help center, which overrides the workspace's. */
  chosenLanguage: string | null;
  query: string;
  /** Null shows the home page. */
  articleId: string | null;
  /** The heading to scroll to once the article has loaded. */
  pendingAnchor: string | null;
  /** Whether the sidebar overlay of narrow windows is open. */
  areTopicsOpen: boolean;
}

/** The help center's navigation state. Kept while the modal is closed. */
export function createHelpNavigation() {
  const view = createStore<HelpView>({
    chosenLanguage: null,
    query: '',
    articleId: null,
    pendingAnchor: null,
    areTopicsOpen: false,
  });
  const show = (articleId: string | null, pendingAnchor: string | null) =>
    view.set({ query: '', areTopicsOpen: false, articleId, pendingAnchor });

  return {
    view,
    openArticle: (id: string, anchor: string | null = null) => show(id, anchor),
    goHome: () => show(null, null),
  };
}

export type HelpNavigation = ReturnType<typeof createHelpNavigation>;
