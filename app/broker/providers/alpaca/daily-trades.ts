/**
 * Reads the open orders and today's fills. Alpaca filters orders by submission time, and lists a
 * bracket's held stop only under its filled entry, so closed orders of earlier days are needed too.
 */
import * as z from 'zod';
import { etDateOf, etToInstant } from '../../../shared/market-time';
import { toMilliseconds } from '../../../shared/value-readers';
import type { AlpacaBrokerConfig } from '../../types';
import type { AlpacaClient } from './client';
import {
  flattenOrder,
  isFilled,
  isOpen,
  listOrderAndLegs,
  toExecution,
  toRefusedOrder,
} from './orders';
import { orderSchema, type AlpacaOrder } from './records';

const PAGE_SIZE = 500;
/** Alpaca cancels a good-till-cancelled order after 90 days. */
const MAX_ORDER_AGE_MS = 92 * 86_400_000;
/** `after` is exclusive, and an entry is submitted slightly before its exits. */
const MARGIN_MS = 60_000;

const submittedAt = (order: AlpacaOrder) =>
  toMilliseconds(order.submitted_at ?? order.created_at) ?? Infinity;

const earliestSubmission = (orders: AlpacaOrder[]) =>
  orders.reduce((earliest, order) => Math.min(earliest, submittedAt(order)), Infinity);

export function createDailyTradesReader(request: AlpacaClient, now: () => number) {
  /**
   * The submission time of the oldest order that was still relevant at the last read. Older orders
   * can't become relevant again, so only an account's first read pages through months of orders.
   */
  let horizon: { account: string; since: number } | null = null;

  /** Returns the newest orders first, reading page by page. */
  async function listOrders(
    access: AlpacaBrokerConfig,
    filter: { status: string; after?: string },
  ): Promise<AlpacaOrder[]> {
    const orders = new Map<string, AlpacaOrder>();
    let until = Infinity;
    for (;;) {
      const page = await request(access, {
        method: 'GET',
        path: '/v2/orders',
        query: {
          ...filter,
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
      if (!isFull || next >= until || next < now() - MAX_ORDER_AGE_MS) break;
      until = next;
    }
    // A leg is also listed on its own when its entry is on another page.
    for (const { legs } of [...orders.values()]) legs?.forEach(({ id }) => orders.delete(id));
    return [...orders.values()];
  }

  return async (access: AlpacaBrokerConfig) => {
    const time = new Date(now()).toISOString();
    const midnight = etToInstant(etDateOf(time)!)!;
    const isToday = (instant: string | null) => (toMilliseconds(instant) ?? 0) >= midnight;
    const account = `${access.baseUrl} ${access.apiKeyId}`;
    const known = horizon?.account === account ? horizon.since : null;

    // Sequential: an order that closes in between is in both lists rather than in neither.
    const open = await listOrders(access, { status: 'open' });
    const since = known === null ? null : Math.min(known, earliestSubmission(open)) - MARGIN_MS;
    const closed = await listOrders(access, {
      status: 'closed',
      ...(since !== null && { after: new Date(since).toISOString() }),
    });

    // A leg may be listed twice, on its own and under its entry. The later record wins.
    const listed = new Map(
      [...open, ...closed].flatMap(listOrderAndLegs).map((one) => [one.id, one]),
    );
    const entries = new Map(
      [...open, ...closed].flatMap((entry) => (entry.legs ?? []).map(({ id }) => [id, entry])),
    );
    const executions = [...listed.values()].flatMap((order) => {
      const execution = toExecution(order, time, entries.get(order.id));
      return execution && Date.parse(execution.execTime) >= midnight ? [execution] : [];
    });
    const filledToday = new Set(executions.map(({ orderId }) => orderId));
    const current = closed.filter((order) =>
      flattenOrder(order).some((one) => isOpen(one) || filledToday.has(one.orderId)),
    );
    horizon = { account, since: Math.min(midnight, earliestSubmission([...open, ...current])) };

    // The later record of an order wins. An exit's record under its entry has the parent id.
    const records = [...open, ...closed].flatMap(flattenOrder);
    const latest = [...new Map(records.map((order) => [order.orderId, order])).values()];
    const openOrders = latest.filter(isOpen);
    const completedOrders = current
      .flatMap(flattenOrder)
      .filter((order) => isFilled(order) && filledToday.has(order.orderId));
    return {
      openOrders,
      openCount: openOrders.length,
      completedOrders,
      completedCount: completedOrders.length,
      executions,
      refusedOrders: latest
        .filter(({ orderId, status, orderTime }) => {
          const order = listed.get(String(orderId));
          // A rejected replacement leaves the original order open.
          return (
            status === 'Rejected' && isToday(order?.failed_at ?? orderTime) && !order?.replaces
          );
        })
        .map(toRefusedOrder),
    };
  };
}
