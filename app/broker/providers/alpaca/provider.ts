import { setTimeout } from 'node:timers/promises';
import * as z from 'zod';
import { createLogger } from '../../../platform/logger';
import type {
  AccountSnapshot,
  BrokerActionResult,
  BrokerHealth,
  BrokerSubmitResult,
  DailyTradesSnapshot,
  OrderId,
} from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { AppError, errorMessage } from '../../../shared/errors';
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { toAmountOrNull, toFiniteNumberOrNull } from '../../../shared/value-readers';
import { readBrokerMeta } from '../../broker-meta';
import { describeSubmission } from '../../submit-result';
import type { BrokerAccount, BrokerConfig, BrokerProvider, OrderChange } from '../../types';
import { convertAccount, readAccountNumber } from './account';
import { createAlpacaClient, type AlpacaClient } from './client';
import { createDailyTradesReader } from './daily-trades';
import { buildOrderBody } from './order-body';
import { assertChangeable, changePrice, countFilled } from './order-changes';
import { renewReference } from './order-reference';
import { flattenOrder } from './orders';
import { accountSchema, orderSchema, positionSchema, type AlpacaOrder } from './records';

const ORDERS_PATH = '/v2/orders';
const logger = createLogger('AlpacaBroker');
/** Alpaca may reject an order or a change shortly after accepting it. */
const CONFIRM_AFTER_MS = 1_000;
/** The order is already accepted, so the caller shouldn't wait long for its confirmation. */
const MAX_CONFIRM_MS = 5_000;

export interface AlpacaProviderOptions {
  /** Applies to each request, including its response body. */
  timeoutMs?: number;
  now?: () => number;
  wait?: (timeoutMs: number) => Promise<unknown>;
}

/** Returns the path of one order. An id such as `.` would address the whole list and cancel it. */
function pathOf(orderId: OrderId): string {
  if (!/^[\w-]+$/.test(String(orderId))) throw new AppError(`Alpaca has no order "${orderId}".`);
  return `${ORDERS_PATH}/${orderId}`;
}

/** The user's Alpaca account, paper or live depending on the settings. */
export class AlpacaBrokerProvider implements BrokerProvider {
  readonly id = 'alpaca';
  readonly label = 'Alpaca';
  private readonly request: AlpacaClient;
  private readonly requestBriefly: AlpacaClient;
  private readonly readDailyTrades: ReturnType<typeof createDailyTradesReader>;
  /** By key id: a key belongs to one account. */
  private readonly accountNumbers = new Map<string, string>();
  private clockAheadSeconds: number | null = null;
  private readonly now: () => number;
  private readonly wait: (timeoutMs: number) => Promise<unknown>;

  constructor({
    timeoutMs = 15_000,
    now = Date.now,
    wait = setTimeout,
  }: AlpacaProviderOptions = {}) {
    this.now = now;
    this.wait = wait;
    this.request = createAlpacaClient(timeoutMs, (date) => {
      const seconds = Math.round((now() - date) / 1000);
      this.clockAheadSeconds = Number.isFinite(seconds) ? seconds : null;
    });
    this.requestBriefly = createAlpacaClient(Math.min(timeoutMs, MAX_CONFIRM_MS));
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

  private async readAccount({ alpaca }: BrokerConfig, request = this.request) {
    const path = '/v2/account';
    const account = await request(alpaca, { method: 'GET', path, answer: accountSchema });
    this.accountNumbers.set(alpaca.apiKeyId, readAccountNumber(account));
    return account;
  }

  /** The keys belong to one account, also while its number can't be read. */
  async openAccount(config: BrokerConfig): Promise<BrokerAccount> {
    const known = this.accountNumbers.get(config.alpaca.apiKeyId);
    const read = () => this.readAccount(config, this.requestBriefly).then(readAccountNumber);
    return {
      broker: this.id,
      accountKey: known ?? (await read().catch(() => null)),
      read: async () => {
        const trades = await this.getDailyTrades(config);
        return { trades, account: await this.getPositions(config) };
      },
      submitOrder: (payload) => this.submitOrder(payload, config),
      cancelOrder: (orderId) => this.cancelOrder(orderId, config),
      modifyOrder: (orderId, change) => this.modifyOrder(orderId, change, config),
    };
  }

  private async getPositions(config: BrokerConfig): Promise<AccountSnapshot> {
    const [account, positions] = await Promise.all([
      this.readAccount(config),
      this.request(config.alpaca, {
        method: 'GET',
        path: '/v2/positions',
        answer: z.array(positionSchema),
      }),
    ]);
    return {
      ...convertAccount(account, positions, readBrokerMeta(this.id, config)),
      clockAheadSeconds: this.clockAheadSeconds,
    };
  }

  private async getDailyTrades(config: BrokerConfig): Promise<DailyTradesSnapshot> {
    const trades = await this.readDailyTrades(config.alpaca);
    return { success: true, ...trades, ...readBrokerMeta(this.id, config) };
  }

  private async submitOrder(
    payload: ManualOrderPayload,
    config: BrokerConfig,
  ): Promise<BrokerSubmitResult> {
    const { alpaca } = config;
    if (!alpaca.paper && !alpaca.liveTradingAcknowledged) {
      throw new AppError(codedText('ALPACA_LIVE_BLOCKED'));
    }
    const accepted = await this.request(alpaca, {
      method: 'POST',
      path: ORDERS_PATH,
      body: buildOrderBody(payload, this.now()),
      answer: orderSchema,
    });
    const order = await this.confirm(config, accepted);
    return {
      ...describeSubmission(payload, flattenOrder(order), readBrokerMeta(this.id, config)),
      // At Alpaca, exits always cover the whole order.
      stopLossQuantity: payload.stopLossTriggerPrice === null ? null : payload.quantity,
      outsideRth: order.extended_hours ?? false,
      rawOrder: order,
    };
  }

  /**
   * Cancels a modified order. It is for the full quantity again, including the shares that were
   * filled during the modification.
   */
  private async refuseRefill(
    { id }: AlpacaOrder,
    filled: number,
    config: BrokerConfig,
  ): Promise<never> {
    try {
      await this.cancelOrder(id, config);
    } catch (error) {
      const reason = errorMessage(error, 'no reason');
      throw new AppError(codedText('ALPACA_MAY_FILL_AGAIN', { filled, reason }), { cause: error });
    }
    throw new AppError(codedText('ALPACA_FILLED_DURING_CHANGE', { filled }));
  }

  /** Returns the order's state after a short delay, or the accepted order if it can't be read. */
  private async confirm({ alpaca }: BrokerConfig, accepted: AlpacaOrder): Promise<AlpacaOrder> {
    await this.wait(CONFIRM_AFTER_MS);
    try {
      return await this.requestBriefly(alpaca, {
        method: 'GET',
        path: pathOf(accepted.id),
        query: { nested: 'true' },
        answer: orderSchema,
      });
    } catch (error) {
      logger.warn(`Order ${accepted.id} couldn't be confirmed:`, errorMessage(error, 'no reason'));
      return accepted;
    }
  }

  private async cancelOrder(orderId: OrderId, config: BrokerConfig): Promise<BrokerActionResult> {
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

  private async modifyOrder(
    orderId: OrderId,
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
    const order = await this.request(alpaca, { method: 'GET', path, answer: orderSchema });
    assertChangeable(order);
    const isResized = quantity >= 1 && quantity !== toFiniteNumberOrNull(order.qty);
    const accepted = await this.request(alpaca, {
      method: 'PATCH',
      path,
      body: {
        ...(price !== null && changePrice(order, price)),
        ...(isResized && { qty: String(quantity) }),
        client_order_id: renewReference(order.client_order_id ?? '', this.now()),
      },
      answer: orderSchema,
    });
    const [changed, replaced] = await Promise.all([
      this.confirm(config, accepted),
      this.confirm(config, order),
    ]);
    if (changed.status === 'rejected') {
      throw new AppError(codedText('ALPACA_CHANGE_REFUSED'));
    }
    const filled = countFilled(replaced);
    if (filled > 0) await this.refuseRefill(changed, filled, config);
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
