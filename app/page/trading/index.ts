export { AccountOverviewPanel } from './account-overview-panel';
export { DailyTradesPanel } from './daily-trades/daily-trades-panel';
export { DrawingToolbar, type DrawingTool } from './drawing-toolbar';
export { formatOrderPrice, formatPriceMove } from './order-prices';
export { TradingOrdersPanel } from './order-ticket/trading-orders-panel';
export { MemoPositionsPanel } from './positions/open-positions-panel';
export * from './signal-alerts';
export type { OrderEditRequest, OrderPrefill } from './types';
export { movablePriceOf, toEditRequest } from './working-orders';
