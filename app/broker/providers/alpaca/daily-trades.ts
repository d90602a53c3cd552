import type { BrokerExecution, BrokerPosition } from '../../../shared/broker-records';
import { etDateOf, etToInstant } from '../../../shared/market-time';
import { hasEndedEarly } from '../../../shared/submitted-orders';
import type { AlpacaClient } from './client';
import { createFillLister } from './fills';
import { earliestSubmission, listOrders, MAX_ORDER_AGE_MS } from './order-list';
import { changedAt, convertOrder, countFilled, isOpen, linkOrders, toRefusedOrder } from './orders';

const WEEK_MS = 7 * 86_400_000;

export function createOrderReader(request: AlpacaClient, now: () => number) {
  const listFills = createFillLister(request);
  /**
   * The submission time of the oldest order that was still relevant at the last read. Older orders
   * can't become relevant again, so only an account's first read pages through months of orders.
   */
  let horizon: number | null = null;

  /** Returns all orders that matter today, and some older ones. */
  const list = async () =>
    linkOrders(await listOrders(request, horizon ?? now() - MAX_ORDER_AGE_MS));

  return {
    list,

    /** Returns the open orders and what has happened today. `positions` tell the latest prices. */
    async readDay(positions: readonly BrokerPosition[]) {
      const midnight = etToInstant(etDateOf(now())!)!;
      const orders = await list();
      const ofToday = orders.filter(({ order }) => changedAt(order) >= midnight);
      const open = orders.filter(({ order }) => isOpen(order));
      const firsts = [...open, ...ofToday].map(({ first }) => first);
      horizon = Math.min(midnight, earliestSubmission(firsts));

      const prices = new Map(positions.map((one) => [one.symbol, one.marketPrice]));
      const openOrders = open
        // Until then, the old one works.
        .filter(({ replaced }) => !replaced || !isOpen(replaced))
        .map((one) => convertOrder(one, prices.get(one.order.symbol ?? '')));
      const completedOrders = ofToday
        .map((one) => convertOrder(one))
        .filter(({ status }) => status === 'Filled');
      return {
        openOrders,
        openCount: openOrders.length,
        completedOrders,
        completedCount: completedOrders.length,
        executions: await listFills(ofToday, midnight),
        unfilledOrders: orders
          .filter(({ order }) => changedAt(order) >= midnight - WEEK_MS)
          .filter(({ order }) => hasEndedEarly(order.status ?? '') && countFilled(order) === 0)
          .map(({ order }) => ({ orderId: order.id })),
        refusedOrders: ofToday
          .filter(({ order }) => order.status === 'rejected')
          // A change that is rejected leaves the old order as it was.
          .filter(({ replaced }) => !replaced || replaced.status === 'replaced')
          .map((one) => toRefusedOrder(convertOrder(one))),
      };
    },

    /** Returns the fills since then, earlier days included, with one record an order. */
    async listFills(since: number): Promise<BrokerExecution[]> {
      return listFills(linkOrders(await listOrders(request, now() - MAX_ORDER_AGE_MS)), since);
    },
  };
}
