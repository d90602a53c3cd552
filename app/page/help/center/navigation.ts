import { createStore } from '../../foundation/store';

interface HelpView {
  /** Picked in the help center's own selector; it outranks the workspace's language. */
  chosenLanguage: string | null;
  query: string;
  /** Null shows the home page. */
  articleId: string | null;
  /** The heading to scroll to once the article is in place. */
  pendingAnchor: string | null;
  /** The sidebar's overlay in narrow windows. */
  areTopicsOpen: boolean;
}

/** Where the user is in the help center. It outlives the modal, which reopens where it was left. */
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
