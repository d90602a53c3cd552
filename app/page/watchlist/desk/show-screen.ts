import { createWatchlistItem, keepCloses } from '../list/items';
import { changeItems } from '../list/list-changes';
import type { Desk } from './desk';
import { initialChart, initialComparison, initialPanels } from './states';

/**
 * Starts the live data of the home screen, which is only displayed. Returns the function to call when
 * the user leaves: it drops the old prices and what was open, and keeps what the user has chosen to
 * see.
 */
export function showScreen({ connection, list, chart, comparison, panels }: Desk): () => void {
  connection.set({ isShown: true });
  return () => {
    connection.set({ isShown: false });
    changeItems(list, (item) => createWatchlistItem(item.symbol, keepCloses(item)));
    chart.set(({ barSize, type }) => ({ ...initialChart, barSize, type }));
    comparison.set(({ symbol, color }) => ({ ...initialComparison, symbol, color }));
    panels.set(({ leftTab, railTab, isRailCollapsed }) => ({
      ...initialPanels,
      leftTab,
      railTab,
      isRailCollapsed,
    }));
  };
}
