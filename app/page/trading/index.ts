export type { OrderEditRequest, OrderPrefill } from './types';
