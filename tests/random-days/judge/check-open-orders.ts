import type { BrokerOrder } from '../../../app/shared/broker-records';
import type { Check } from '.';

/** How many shares an order for an amount will buy depends on the price, and isn't known before. */
const describeOrder = ({ orderId, action, notional, remaining, symbol }: BrokerOrder) =>
  `${orderId} ${action} ${notional ? `for $${notional}` : remaining} ${symbol}`;

/** The server returns the open orders with what is left of them, and each window lists the same. */
export const checkOpenOrders: Check = ({ orders, trades, computer }) => {
  const open = orders.filter(({ isOpen }) => isOpen);
  const listed = new Map(trades.openOrders.map((order) => [String(order.orderId), order]));
  const ids = new Set([...open.map(({ id }) => id), ...listed.keys()]);
  const wrong = [...ids].filter((id) => {
    const { quantity = 0, filled = 0 } = open.find((one) => one.id === id) ?? {};
    const { notional = null, remaining = 0 } = listed.get(id) ?? {};
    return notional === null && Math.abs(remaining - (quantity - filled)) > 0.01;
  });
  const returned = trades.openOrders.map(describeOrder).sort().join();
  return [
    ...wrong.map((id) => `The server's open orders are wrong about ${id}: ${returned}.`),
    ...computer.windows
      .map((window) => window.listOrders().map(describeOrder).sort().join())
      .filter((shown) => shown !== returned)
      .map((shown) => `A window lists the orders ${shown}, not ${returned}.`),
  ];
};
