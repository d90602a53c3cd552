/*
 * Turns orders and fills into the wire messages that tell a client about them, as buffers ready to
 * be written to its socket. An order in the open list becomes two messages, a finished one a
 * single message, and a fill one or two, depending on its commission. Both kinds of order message
 * share a step that adds the contract and replaces missing prices.
 */
import type { Account } from './account';
import { contractOf, routedContractOf } from './contracts';
import { message } from './messages';
import type { Execution, Order, OrderTerms } from './orders';

/** The lists that a client can request, with the message at the end of each. */
export const orderLists = {
  openOrders: 'openOrdersEnd',
  executions: 'executionsEnd',
  completedOrders: 'completedOrdersEnd',
} as const;
export type OrderList = keyof typeof orderLists;

const zoned = new Intl.DateTimeFormat('en-CA', {
  timeZone: 'America/New_York',
  dateStyle: 'short',
  timeStyle: 'medium',
  hourCycle: 'h23',
});

/** In the format of TWS: the user's local time with its time zone. */
function workstationTime(at: number): string {
  // For example, `2024-03-05, 14:30:00` becomes `20240305 14:30:00 US/Eastern`.
  return `${zoned.format(at).replaceAll('-', '').replace(', ', ' ')} US/Eastern`;
}

function fieldsOf(order: OrderTerms) {
  // The contract's fields come after the order's, so they win where names coincide. A price of
  // null goes out as 0.
  return {
    ...order,
    ...routedContractOf(order.symbol),
    lmtPrice: order.lmtPrice ?? 0,
    auxPrice: order.auxPrice ?? 0,
    ocaType: 3,
    triggerMethod: 0,
  };
}

export function orderMessages(order: Order): Buffer {
  // An order for 100 with 40 filled reports 60 remaining. Both messages share one buffer, so a
  // list can treat them as one row.
  const remaining = order.totalQuantity - order.filled;
  return Buffer.concat([
    message('openOrder', fieldsOf(order)),
    message('orderStatus', { ...order, remaining, lastFillPrice: order.avgFillPrice }),
  ]);
}

export function completedMessage(order: Order): Buffer {
  const filled = order.status === 'Filled';
  return message('completedOrder', {
    ...fieldsOf(order),
    permId: order.permId,
    status: order.status,
    stopPrice: order.trailStopPrice,
    filled: order.filled,
    parentPermId: 0,
    completedTime: workstationTime(order.doneAt ?? 0),
    completedStatus: filled ? `Filled Size: ${order.filled}` : 'Cancelled by Trader',
  });
}

/** `reqId` is -1 for a fill that is pushed live. */
export function executionMessages(
  reqId: number | string,
  execution: Execution,
  account: Account,
): Buffer {
  const { order, execId, at, shares, price, cumQty, avgPrice } = execution;
  const fill = message('execution', {
    ...routedContractOf(order.symbol),
    reqId,
    orderId: order.orderId,
    execId,
    time: workstationTime(at),
    account: order.account,
    venue: 'ISLAND',
    side: order.action === 'BUY' ? 'BOT' : 'SLD',
    shares,
    price,
    permId: order.permId,
    clientId: order.clientId,
    cumQty,
    avgPrice,
    orderRef: order.orderRef,
  });
  const booked = account.commissions.get(execId);
  // Without a booked commission for this `execId`, the fill goes out alone.
  if (!booked) return fill;
  const { commission, realized: realizedPnL } = booked;
  return Buffer.concat([
    fill,
    message('commission', {
      execId,
      commission,
      currency: contractOf(order.symbol).currency,
      realizedPnL,
    }),
  ]);
}
