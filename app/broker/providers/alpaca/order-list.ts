import * as z from 'zod';
import { toMilliseconds } from '../../../shared/value-readers';
import type { AlpacaClient } from './client';
import { orderSchema, type AlpacaOrder } from './records';

const PAGE_SIZE = 500;
/** Alpaca cancels a good-till-cancelled order after 90 days. */
export const MAX_ORDER_AGE_MS = 92 * 86_400_000;
/** `after` is exclusive, and an entry is submitted slightly before its exits. */
const MARGIN_MS = 60_000;

const submittedAt = (order: AlpacaOrder) =>
  toMilliseconds(order.submitted_at ?? order.created_at) ?? Infinity;

export const earliestSubmission = (orders: readonly AlpacaOrder[]) =>
  orders.reduce((earliest, order) => Math.min(earliest, submittedAt(order)), Infinity);

/**
 * Returns all orders submitted since then, newest first, with their legs. Open and closed ones come in
 * one list, so that each has one state. Alpaca lists a bracket's held stop only under its entry, which
 * may have filled long ago.
 */
export async function listOrders(request: AlpacaClient, since: number): Promise<AlpacaOrder[]> {
  const orders = new Map<string, AlpacaOrder>();
  let until = Infinity;
  for (;;) {
    const page = await request({
      method: 'GET',
      path: '/v2/orders',
      query: {
        status: 'all',
        after: new Date(since - MARGIN_MS).toISOString(),
        ...(until < Infinity && { until: new Date(until).toISOString() }),
        nested: 'true',
        limit: String(PAGE_SIZE),
        direction: 'desc',
      },
      answer: z.array(orderSchema),
    });
    for (const order of page) orders.set(order.id, order);
    // Pages overlap by a millisecond, because several orders may share one.
    const next = earliestSubmission(page) + 1;
    const isFull = page.flatMap((order) => [order, ...(order.legs ?? [])]).length >= PAGE_SIZE;
    if (!isFull || next >= until) break;
    until = next;
  }
  // A leg is also listed on its own when its entry is on another page.
  for (const { legs } of [...orders.values()]) legs?.forEach(({ id }) => orders.delete(id));
  return [...orders.values()];
}
