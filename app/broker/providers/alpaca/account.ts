import { setTimeout } from 'node:timers/promises';
import * as z from 'zod';
import type { BrokerPosition, OrderId } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { AppError, toApiErrorReply } from '../../../shared/errors';
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import type { AlpacaBrokerConfig } from '../../types';
import { toSubmittedOrder, type OrderTerms } from '../broker-account';
import { convertAccount, readAccountNumber } from './account-snapshot';
import { createAlpacaClient } from './client';
import { createOrderReader } from './daily-trades';
import { buildOrderBody } from './order-body';
import { assertChangeable, changeTerms } from './order-changes';
import { createOrderDesk } from './order-desk';
import { flattenOrder, isOpen, isStop } from './orders';
import { accountSchema, positionSchema, type AlpacaOrder } from './records';

/** Until no order fills while the account is read. */
const MAX_READS = 4;
const IDENTIFY_TIMEOUT_MS = 5_000;

/** A pair for a position is its take-profit, with the stop-loss as a leg on the same side. */
const protects = (order: AlpacaOrder) =>
  isStop(order) || (order.legs ?? []).some(({ side }) => side === order.side);

export interface AlpacaAccountOptions {
  /** Applies to each request, including its response body. */
  timeoutMs?: number;
  now?: () => number;
  wait?: (timeoutMs: number) => Promise<unknown>;
}

/** The account of one pair of keys, which its number may not tell yet. */
export function createAlpacaAccount(
  access: AlpacaBrokerConfig,
  { timeoutMs = 15_000, now = Date.now, wait = setTimeout }: AlpacaAccountOptions,
) {
  const tradingBlock =
    access.paper || access.liveTradingAcknowledged ? null : codedText('ALPACA_LIVE_BLOCKED');
  let clockAheadSeconds: number | null = null;
  const request = createAlpacaClient(access, timeoutMs, (date) => {
    clockAheadSeconds = toFiniteNumberOrNull(Math.round((now() - date) / 1000));
  });
  const orders = createOrderReader(request, now);
  const desk = createOrderDesk(request, now, wait);
  let accountNumber: string | null = null;
  /**
   * Changes of orders that end to be sent again. If one looked cancelled meanwhile, a strategy would send
   * its entry once more.
   */
  const resent = new Map<string, Promise<AlpacaOrder>>();
  /** The day's fills when the orders were last read. */
  let fills = '';

  const readAccount = (maxMs?: number) =>
    request({ method: 'GET', path: '/v2/account', answer: accountSchema, timeoutMs: maxMs });

  const listPositions = () =>
    request({ method: 'GET', path: '/v2/positions', answer: z.array(positionSchema) });

  async function readPositions() {
    const [account, positions] = await Promise.all([readAccount(), listPositions()]);
    const snapshot = convertAccount(account, positions);
    return { ...snapshot, clockAheadSeconds, ...(tradingBlock && { tradingBlock }) };
  }

  async function readTrades(positions: readonly BrokerPosition[]) {
    const day = await orders.readDay(positions);
    fills = day.executions.map(({ execId, quantity }) => `${execId} ${quantity}`).join();
    return { success: true as const, ...day };
  }

  const toFailure = (error: unknown) => toApiErrorReply(error, "Alpaca can't be read.");

  /** Whether the order closes a position. */
  async function closes({ symbol, side }: AlpacaOrder): Promise<boolean> {
    const position = (await listPositions()).find((one) => one.symbol === symbol);
    return position !== undefined && (position.side === 'short') === (side === 'buy');
  }

  return {
    /** Returns the account's number, or null while it can't be read. */
    async findNumber(): Promise<string | null> {
      accountNumber ??= await readAccount(IDENTIFY_TIMEOUT_MS).then(readAccountNumber, () => null);
      return accountNumber;
    },

    async read() {
      for (let count = 1; ; count += 1) {
        const [before, changes] = [fills, [...resent]];
        const account = await readPositions().catch(toFailure);
        const positions = account.success ? account.positions : [];
        const trades = await readTrades(positions).catch((error: unknown) => {
          if (account.success) return toFailure(error);
          throw error;
        });
        if (!trades.success) return { account, trades };
        const isOpen = (id: string) => trades.openOrders.some(({ orderId }) => orderId === id);
        const ended = [...changes, ...resent].filter(([id]) => !isOpen(id));
        if (ended.length > 0) await Promise.allSettled(ended.map(([, change]) => change));
        // The positions hold what had filled before, and nothing has filled since.
        else if (!account.success) return { account, trades };
        else if (fills === before) {
          // Its number may have been unreadable when the account was opened.
          const { accountId: accountKey } = account;
          return { account: { ...account, accountKey }, trades: { ...trades, accountKey } };
        } else if (count >= MAX_READS)
          return { account: toFailure(new AppError(codedText('ALPACA_STILL_FILLS'))), trades };
      }
    },

    listFills: (since: number) => orders.listFills(since),

    async submitOrder(payload: ManualOrderPayload) {
      if (tradingBlock) throw new AppError(tradingBlock);
      const order = await desk.place(buildOrderBody(payload, now()));
      return {
        orders: flattenOrder(order).map(toSubmittedOrder),
        // At Alpaca, exits always cover the whole order.
        stopLossQuantity: payload.stopLossTriggerPrice === null ? null : payload.quantity,
        outsideRth: order.extended_hours ?? false,
        rawOrder: order,
      };
    },

    cancelOrder: desk.cancel,

    async modifyOrder(orderId: OrderId, { price, quantity }: OrderTerms) {
      const isResized = quantity !== null && quantity >= 1;
      if (price === null && !isResized)
        throw new AppError('Price or quantity is required for Alpaca order modification.');
      const listed = await orders.list();
      const found = listed.find(({ order }) => order.id === String(orderId));
      if (!found) throw new AppError(`Alpaca has no order "${orderId}".`);
      const order = {
        ...found.order,
        client_order_id: found.first.client_order_id,
        // Its own list may still have a leg as it was before a change.
        legs: listed
          .filter(({ entry, order: leg }) => entry?.id === found.order.id && isOpen(leg))
          .map(({ order: leg }) => leg),
      };
      // What protects shares must not be away for a moment, and a leg would take the other one along.
      const isInPlace = found.entry !== null || (protects(order) && (await closes(order)));
      assertChangeable(order, isInPlace);
      const terms = {
        ...(price !== null && changeTerms(order, price)),
        ...(isResized && quantity !== Number(order.qty) && { qty: String(quantity) }),
      };
      const changing = isInPlace ? desk.replace(order, terms) : desk.resend(order, terms);
      if (!isInPlace) resent.set(order.id, changing);
      return flattenOrder(await changing.finally(() => resent.delete(order.id)));
    },
  };
}
