import { createContext, use } from 'react';

interface HelpCenter {
  isOpen: boolean;
  /** Shows the help center: at the given article, else as it was left. */
  open: (articleId?: string) => void;
  close: () => void;
}

/** Provided by `page/help`. Outside the workspace, opening and closing do nothing. */
export const HelpCenterContext = createContext<HelpCenter>({
  isOpen: false,
  open: () => {},
  close: () => {},
});

export const useHelpCenter = () => use(HelpCenterContext);
