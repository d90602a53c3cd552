import * as z from 'zod';
import { createLogger } from '../../../platform/logger';
import type { BrokerExecution } from '../../../shared/broker-records';
import { errorMessage, outcomeOf } from '../../../shared/errors';
import type { AlpacaClient } from './client';
import { earliestSubmission, submittedAt } from './order-list';
import { changedAt, convertOrder, type LinkedOrder } from './orders';
import { fillSchema, type AlpacaFill } from './records';

const logger = createLogger('AlpacaBroker');
const PAGE_SIZE = 100;

async function readFills(
  request: AlpacaClient,
  after: number,
  until: number,
): Promise<AlpacaFill[]> {
  const fills: AlpacaFill[] = [];
  for (;;) {
    const last = fills.at(-1);
    const page = await request({
      method: 'GET',
      path: '/v2/account/activities/FILL',
      query: {
        after: new Date(after).toISOString(),
        until: new Date(until).toISOString(),
        page_size: String(PAGE_SIZE),
        ...(last && { page_token: last.id }),
      },
      answer: z.array(fillSchema),
    });
    fills.push(...page);
    if (page.length < PAGE_SIZE) return fills;
  }
}

/** What an order has traded. */
interface Part {
  quantity: number;
  value: number;
}

const nothing: Part = { quantity: 0, value: 0 };

function toExecution(linked: LinkedOrder, before: Part): BrokerExecution {
  const { orderId, symbol, instrument, action, ...order } = convertOrder(linked);
  const { filled, avgFillPrice, orderRef } = order;
  const quantity = filled - before.quantity;
  const average = avgFillPrice ?? 0;
  const price = before.quantity ? (filled * average - before.value) / quantity : average;
  return {
    execId: String(orderId),
    orderId,
    symbol,
    ...(instrument && { instrument }),
    action,
    quantity,
    price,
    avgPrice: price,
    cumQty: filled,
    execTime: new Date(changedAt(linked.order)).toISOString(),
    commission: null,
    realizedPnL: null,
    orderRef,
  };
}

/**
 * Returns a function that lists what orders have traded since an instant, with one record an order.
 * An order tells only what it has traded in all, perhaps over several days.
 */
export function createFillLister(request: AlpacaClient) {
  /** What orders had traded before an instant. That doesn't change any more. */
  const earlier = new Map<string, Part>();

  return async (orders: readonly LinkedOrder[], since: number): Promise<BrokerExecution[]> => {
    const keyOf = ({ order }: LinkedOrder) => `${order.id} ${since}`;
    const traded = orders.filter(
      ({ order }) => Number(order.filled_qty) > 0 && changedAt(order) >= since,
    );
    const unknown = traded.filter(
      (one) => submittedAt(one.order) < since && !earlier.has(keyOf(one)),
    );
    if (unknown.length > 0) {
      const sentAt = earliestSubmission(unknown.map(({ order }) => order));
      const fills = await readFills(request, sentAt, since).catch((error: unknown) => {
        // Orders must stay readable where Alpaca doesn't list single fills. They then count whole.
        if (outcomeOf(error) !== 'refused') throw error;
        logger.warn("Alpaca doesn't list earlier fills:", errorMessage(error, 'no reason'));
        return [];
      });
      for (const one of unknown) {
        const parts = fills.filter((fill) => fill.order_id === one.order.id);
        const quantity = parts.reduce((sum, fill) => sum + fill.qty, 0);
        const value = parts.reduce((sum, fill) => sum + fill.qty * fill.price, 0);
        earlier.set(keyOf(one), { quantity, value });
      }
    }
    return traded
      .map((one) => toExecution(one, earlier.get(keyOf(one)) ?? nothing))
      .filter(({ quantity }) => quantity > 0);
  };
}
