/** The replies of an account, as far as they are the same for all brokers. */
import type {
  AccountSnapshot,
  BrokerActionResult,
  BrokerMeta,
  BrokerOrder,
  BrokerReadFailure,
  BrokerSubmitResult,
  DailyTradesSnapshot,
  OrderId,
  SubmittedOrder,
} from '../../shared/broker-records';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { toAmountOrNull } from '../../shared/value-readers';
import type { BrokerAccount } from '../types';

type Reading<Snapshot> = Omit<Snapshot, keyof BrokerMeta> | BrokerReadFailure;

/** What each broker does in its own way. What it returns takes precedence over the common reply. */
export interface BrokerOperations extends Pick<BrokerAccount, 'accountKey' | 'listFills'> {
  read(): Promise<{
    account: Reading<AccountSnapshot>;
    trades: Reading<DailyTradesSnapshot>;
  }>;
  submitOrder(
    payload: ManualOrderPayload,
  ): Promise<Pick<BrokerSubmitResult, 'orders'> & Partial<BrokerSubmitResult>>;
  cancelOrder(orderId: OrderId): Promise<Partial<BrokerActionResult> | void>;
  /** Returns the changed order, then its legs. */
  modifyOrder(orderId: OrderId, terms: OrderTerms): Promise<BrokerOrder[]>;
}

/** What isn't given stays as it is. */
export interface OrderTerms {
  price: number | null;
  /** Whole shares. */
  quantity: number | null;
}

export const toSubmittedOrder = (order: BrokerOrder): SubmittedOrder => ({
  ...order,
  type: order.orderType,
  transmit: true,
});

export function createBrokerAccount(
  meta: BrokerMeta,
  { read, submitOrder, cancelOrder, modifyOrder, ...operations }: BrokerOperations,
): BrokerAccount {
  return {
    ...operations,
    broker: meta.broker,
    async read() {
      const { account, trades } = await read();
      return { account: { ...account, ...meta }, trades: { ...trades, ...meta } };
    },
    async submitOrder(payload) {
      return {
        success: true,
        symbol: payload.symbol,
        entryLimitPrice: payload.limitPrice,
        capturedPrice: payload.capturedPrice,
        lockCapturedPrice: payload.lockCapturedPrice,
        quoteBid: null,
        quoteAsk: null,
        takeProfitPrice: payload.takeProfitPrice,
        stopLossTriggerPrice: payload.stopLossTriggerPrice,
        stopLossLimitPrice: payload.stopLossLimitPrice,
        stopLossQuantity: payload.stopLossQuantity,
        tif: payload.tif,
        outsideRth: payload.outsideRth,
        ...(await submitOrder(payload)),
        ...meta,
      };
    },
    async cancelOrder(orderId) {
      const message = `Order ${orderId} cancelled.`;
      return { success: true, message, orderId, ...(await cancelOrder(orderId)), ...meta };
    },
    async modifyOrder(orderId, change) {
      const price = toAmountOrNull(change.price);
      const quantity = toAmountOrNull(change.quantity);
      const terms = { price, quantity: quantity && Math.floor(quantity) };
      const orders = await modifyOrder(orderId, terms);
      const message = `Order ${orderId} modified.`;
      return { success: true, message, order: orders[0], orders, ...meta };
    },
  };
}
