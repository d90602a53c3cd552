import { lazyPanel } from '../foundation/ui';

export { computeAccountFigures, computeLiveGain } from './account-figures';
export { groupExecutions } from './daily-trades/group-executions';
export { DrawingToolbar, type DrawingTool } from './drawing-toolbar';
export { describeOrderPrice, formatOrderPrice, formatPriceMove } from './order-prices';
export { computePositionFigures } from './positions/position-figures';
export { findEdit } from './order-ticket/follow-host';
export { openTickets } from './order-ticket/tickets';
export * from './signal-alerts';
export { strategySignalSource, type OrderEditRequest, type OrderPrefill } from './types';
export { isAsEdited, movablePriceOf, toEditRequest } from './working-orders';

// Lazy, because the first screen shows none of them.
export const AccountOverviewPanel = lazyPanel(
  async () => (await import('./account-overview-panel')).AccountOverviewPanel,
);
export const DailyTradesPanel = lazyPanel(
  async () => (await import('./daily-trades/daily-trades-panel')).DailyTradesPanel,
  'h-14 rounded-md border border-line bg-card',
);
export const MemoPositionsPanel = lazyPanel(
  async () => (await import('./positions/open-positions-panel')).MemoPositionsPanel,
);
export const TradingOrdersPanel = lazyPanel(
  async () => (await import('./order-ticket/trading-orders-panel')).TradingOrdersPanel,
);
