/** The panels are lazy, so that importing one doesn't load the others. */
import { lazyPanel } from '../foundation/ui';

export type { StockAnalysisAction } from './analysis/next-actions';
export type { CopilotChats } from './copilot/state/open-chat';
export type { StockAnalysisProgress } from './analysis/stock-analysis-modal';

/**
 * The import() has to stay inside the function: a static import or a plain re-export of the
 * component would load its module together with this one.
 */
export const WatchlistCopilot = lazyPanel(
  async () => (await import('./copilot/watchlist-copilot')).WatchlistCopilot,
);

export const DailyBriefPanel = lazyPanel(
  async () => (await import('./daily-brief/daily-brief-panel')).DailyBriefPanel,
  'h-10.5 rounded-md border border-line bg-card',
);

export const RealtimeNewsPanel = lazyPanel(
  async () => (await import('./news/realtime-news-panel')).RealtimeNewsPanel,
  'h-14 rounded-md border border-line bg-card',
);

/**
 * RealtimeNewsPanel imports this card directly from its module, so this lazy entry matters only to
 * code that shows the card by itself.
 */
export const RealtimeNewsSetupCard = lazyPanel(
  async () => (await import('./news/setup-card')).RealtimeNewsSetupCard,
);

export const AiDirectionPanel = lazyPanel(
  async () => (await import('./direction/ai-direction-panel')).AiDirectionPanel,
  'h-56 rounded-md border border-line bg-card',
);

export const WatchlistSnapshotPanel = lazyPanel(
  async () => (await import('./snapshot/watchlist-snapshot-panel')).WatchlistSnapshotPanel,
);

/**
 * StockAnalysisProgress comes from the same module, but as a type-only export, which is erased and
 * therefore doesn't load the modal early.
 */
export const StockAnalysisModal = lazyPanel(
  async () => (await import('./analysis/stock-analysis-modal')).StockAnalysisModal,
);

export const PriceActionChart = lazyPanel(
  async () => (await import('./price-chart/price-action-chart')).PriceActionChart,
);
