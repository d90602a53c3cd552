import * as z from 'zod';
import { createLogger } from '../../../platform/logger';
import type { BrokerExecution } from '../../../shared/broker-records';
import { errorMessage, outcomeOf } from '../../../shared/errors';
import type { AlpacaClient } from './client';
import { earliestSubmission } from './order-list';
import { changedAt, convertOrder, countFilled, type LinkedOrder } from './orders';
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
    }).catch((error: unknown) => {
      // Orders must stay readable where Alpaca doesn't list single fills. They then count whole.
      if (outcomeOf(error) !== 'refused') throw error;
      logger.warn("Alpaca doesn't list earlier fills:", errorMessage(error, 'no reason'));
      return [];
    });
    fills.push(...page);
    if (page.length < PAGE_SIZE) return fills;
  }
}

const sumOf = (fills: readonly AlpacaFill[], read: (fill: AlpacaFill) => number) =>
  fills.reduce((sum, fill) => sum + read(fill), 0);

/** `earlier` are the order's fills that don't count. */
function toExecution(linked: LinkedOrder, earlier: readonly AlpacaFill[]): BrokerExecution {
  const { orderId, symbol, instrument, action, ...order } = convertOrder(linked);
  const { filled, avgFillPrice, orderRef } = order;
  const quantity = filled - sumOf(earlier, ({ qty }) => qty);
  const value = filled * (avgFillPrice ?? 0) - sumOf(earlier, ({ qty, price }) => qty * price);
  const price = earlier.length > 0 ? value / quantity : (avgFillPrice ?? 0);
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
  /** All that was traded from one instant to another. It doesn't change any more. */
  let known = { from: 0, until: 0, fills: [] as AlpacaFill[] };

  return async (orders: readonly LinkedOrder[], since: number): Promise<BrokerExecution[]> => {
    const traded = orders.filter(
      ({ order }) => countFilled(order) > 0 && changedAt(order) >= since,
    );
    const from = earliestSubmission(traded.map(({ order }) => order));
    let earlier = known.until === since ? known : { from: since, until: since, fills: [] };
    if (from < earlier.from)
      earlier = { from, until: since, fills: await readFills(request, from, since) };
    known = earlier;
    return traded
      .map((one) => {
        const fills = earlier.fills.filter((fill) => fill.order_id === one.order.id);
        return toExecution(one, fills);
      })
      .filter(({ quantity }) => quantity > 0);
  };
}
