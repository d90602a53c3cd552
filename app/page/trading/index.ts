export { formatOrderPrice, roundOrderPrice } from './order-prices';
export { TradingOrdersPanel } from './order-ticket/trading-orders-panel';
export type { OrderEditRequest, OrderPrefill } from './types';
