import { createStore } from '../../foundation/store';

const initialView = {
  /** The language selected in the help center, which overrides the workspace's. */
  chosenLanguage: null as string | null,
  query: '',
  /** Null shows the home page. */
  articleId: null as string | null,
  /** The heading to scroll to once the article has loaded. */
  pendingAnchor: null as string | null,
  /** Whether the sidebar overlay of narrow windows is open. */
  areTopicsOpen: false,
};

/** The help center's navigation state. Kept while the modal is closed. */
export function createHelpNavigation() {
  const view = createStore(initialView);
  const show = (articleId: string | null, pendingAnchor: string | null) =>
    view.set({ query: '', areTopicsOpen: false, articleId, pendingAnchor });

  return {
    view,
    openArticle: (id: string, anchor: string | null = null) => show(id, anchor),
    goHome: () => show(null, null),
  };
}

export type HelpNavigation = ReturnType<typeof createHelpNavigation>;
