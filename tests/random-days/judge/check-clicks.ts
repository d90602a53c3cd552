import { isExitOrder } from '../../../app/shared/exit-orders';
import type { Click } from '../people/person';
import type { Check, Evidence } from '.';
import { findClicks, isByHand, rootOf } from './references';

interface ManualOrder {
  ids: Set<string>;
  orderRef: string;
  symbol: string;
  side: Click['side'];
  quantity: number;
}

/** Each order from the ticket was clicked once, for that symbol, side and quantity. */
export const checkClicks: Check = (evidence) => {
  const { person } = evidence.computer;
  const used = new Set<Click>();
  const faults: string[] = [];
  for (const order of listOrders(evidence)) {
    const { ids, orderRef, symbol, side, quantity } = order;
    const click = findClicks(person, order).findLast((one) => one.side === side && !used.has(one));
    if (!click) {
      faults.push(`Nobody clicked for ${orderRef}, which is to ${side} ${quantity} ${symbol}.`);
      continue;
    }
    used.add(click);
    if (click.broker !== evidence.plan.broker)
      faults.push(`${orderRef} was meant for the account at ${click.broker}.`);
    if (ids.size > 1) faults.push(`${orderRef} was sent ${ids.size} times.`);
    const edits = person.clicks.filter(
      (one) => one.isEdit && one.symbol === symbol && one.side === side,
    );
    const largest = Math.max(click.quantity, ...edits.map((edit) => edit.quantity));
    if (quantity > largest)
      faults.push(`${orderRef} traded ${quantity} ${symbol}, but the ticket said ${largest}.`);
  }
  return faults;
};

/** The orders from the ticket, without their exits. */
function listOrders({ fills, trades }: Evidence): ManualOrder[] {
  const orders = new Map<string, ManualOrder>();
  function add(
    id: unknown,
    order: Omit<ManualOrder, 'ids' | 'orderRef'>,
    reference: string | null,
  ) {
    if (!isByHand(reference)) return;
    const orderRef = rootOf(reference);
    const known = orders.get(orderRef);
    if (!known) orders.set(orderRef, { ...order, orderRef, ids: new Set([String(id)]) });
    else if (known.side === order.side) {
      known.ids.add(String(id));
      known.quantity += order.quantity;
    }
  }
  // The entry fills before its exits.
  for (const { orderRef, orderId, ...fill } of fills) add(orderId, fill, orderRef);
  for (const order of trades.openOrders) {
    if (isExitOrder(order)) continue;
    const { orderId, symbol, orderRef, remaining: quantity } = order;
    add(orderId, { symbol, side: order.action === 'BUY' ? 'buy' : 'sell', quantity }, orderRef);
  }
  return [...orders.values()];
}
