import * as z from 'zod';
import type {
  AccountSnapshot,
  BrokerActionResult,
  BrokerHealth,
  BrokerSubmitResult,
  DailyTradesSnapshot,
} from '../../../shared/broker-records';
import { AppError } from '../../../shared/errors';
import type { ManualOrderPayload, OrderSide } from '../../../shared/manual-orders';
import { toAmountOrNull, toFiniteNumberOrNull } from '../../../shared/value-readers';
import { readBrokerMeta } from '../../broker-meta';
import { followTrigger } from '../../order-prices';
import { describeSubmission } from '../../submit-result';
import type { BrokerConfig, BrokerProvider, OrderChange } from '../../types';
import { warnOfLostOrder } from '../../unanswered';
import { convertAccount } from './account';
import { createAlpacaClient, type AlpacaClient } from './client';
import { createDailyTradesReader } from './daily-trades';
import { buildOrderBody } from './order-body';
import { flattenOrder } from './orders';
import { accountSchema, orderSchema, positionSchema, type AlpacaOrder } from './records';

const ORDERS_PATH = '/v2/orders';

export interface AlpacaProviderOptions {
  /** Of one request, with its whole answer. */
  timeoutMs?: number;
  now?: () => number;
}

/** The path of one order. An id such as `.` would name all orders, to be cancelled at once. */
function pathOf(orderId: string): string {
  if (!/^[\w-]+$/.test(orderId)) throw new AppError(`Alpaca has no order "${orderId}".`);
  return `${ORDERS_PATH}/${orderId}`;
}

/** The new price of an order, in the field in which its type has it. */
function changePrice(order: AlpacaOrder, price: number): Record<string, string> {
  const { type, side } = order;
  if (type !== 'stop' && type !== 'stop_limit') return { limit_price: String(price) };
  const triggerPrice = toFiniteNumberOrNull(order.stop_price);
  const limitPrice = toFiniteNumberOrNull(order.limit_price);
  if (triggerPrice === null || limitPrice === null) return { stop_price: String(price) };
  const limit = followTrigger(side as OrderSide, { triggerPrice, limitPrice }, price);
  return { stop_price: String(price), limit_price: String(limit) };
}

/** The user's Alpaca account, paper or live as the settings say. */
export class AlpacaBrokerProvider implements BrokerProvider {
  readonly id = 'alpaca';
  readonly label = 'Alpaca';
  private readonly request: AlpacaClient;
  private readonly readDailyTrades: ReturnType<typeof createDailyTradesReader>;

  constructor({ timeoutMs = 15_000, now = Date.now }: AlpacaProviderOptions = {}) {
    this.request = createAlpacaClient(timeoutMs);
    this.readDailyTrades = createDailyTradesReader(this.request, now);
  }

  health(config: BrokerConfig): BrokerHealth {
    const { missingCredentials, baseUrl, liveTradingAcknowledged } = config.alpaca;
    const configured = missingCredentials.length === 0;
    const meta = readBrokerMeta(this.id, config);
    return {
      id: this.id,
      label: meta.brokerLabel,
      configured,
      available: configured,
      operational: configured,
      missingCredentials,
      status: configured ? 'ok' : 'missing_credentials',
      error: configured ? null : `Missing ${missingCredentials.join(', ')}`,
      errorAt: null,
      ...meta,
      active: config.activeBroker === this.id,
      baseUrl,
      liveTradingAcknowledged,
    };
  }

  async getPositions(config: BrokerConfig): Promise<AccountSnapshot> {
    const [account, positions] = await Promise.all([
      this.request(config.alpaca, { method: 'GET', path: '/v2/account', answer: accountSchema }),
      this.request(config.alpaca, {
        method: 'GET',
        path: '/v2/positions',
        answer: z.array(positionSchema),
      }),
    ]);
    return convertAccount(account, positions, readBrokerMeta(this.id, config));
  }

  getOrders(config: BrokerConfig): Promise<DailyTradesSnapshot> {
    return this.getDailyTrades(config);
  }

  async getDailyTrades(config: BrokerConfig): Promise<DailyTradesSnapshot> {
    const trades = await this.readDailyTrades(config.alpaca);
    return { success: true, ...trades, ...readBrokerMeta(this.id, config) };
  }

  async submitOrder(
    payload: ManualOrderPayload,
    config: BrokerConfig,
  ): Promise<BrokerSubmitResult> {
    const { alpaca } = config;
    if (!alpaca.paper && !alpaca.liveTradingAcknowledged) {
      throw new AppError(
        'Alpaca live trading is blocked until ALPACA_LIVE_TRADING_ACK=true is configured.',
      );
    }
    const order = await this.request(alpaca, {
      method: 'POST',
      path: ORDERS_PATH,
      body: buildOrderBody(payload),
      answer: orderSchema,
    }).catch(warnOfLostOrder);
    return {
      ...describeSubmission(payload, flattenOrder(order), readBrokerMeta(this.id, config)),
      // The exits always close the whole order there.
      stopLossQuantity: payload.stopLossTriggerPrice === null ? null : payload.quantity,
      outsideRth: order.extended_hours ?? false,
      rawOrder: order,
    };
  }

  async cancelOrder(orderId: string, config: BrokerConfig): Promise<BrokerActionResult> {
    await this.request(config.alpaca, {
      method: 'DELETE',
      path: pathOf(orderId),
      answer: z.unknown(),
    });
    return {
      success: true,
      message: `Order ${orderId} cancelled.`,
      orderId,
      ...readBrokerMeta(this.id, config),
    };
  }

  async modifyOrder(
    orderId: string,
    change: OrderChange,
    config: BrokerConfig,
  ): Promise<BrokerActionResult> {
    const path = pathOf(orderId);
    const price = toAmountOrNull(change.price);
    const quantity = Math.floor(toAmountOrNull(change.quantity) ?? 0);
    if (price === null && quantity < 1) {
      throw new AppError('Price or quantity is required for Alpaca order modification.');
    }
    const { alpaca } = config;
    // A stop order has its price in another field, and only Alpaca knows which order is one.
    const order = await this.request(alpaca, { method: 'GET', path, answer: orderSchema });
    const changed = await this.request(alpaca, {
      method: 'PATCH',
      path,
      body: {
        ...(price !== null && changePrice(order, price)),
        ...(quantity >= 1 && { qty: String(quantity) }),
      },
      answer: orderSchema,
    });
    const orders = flattenOrder(changed);
    return {
      success: true,
      message: `Order ${orderId} modified.`,
      order: orders[0],
      orders,
      ...readBrokerMeta(this.id, config),
    };
  }
}
