/** What the references of orders tell. All orders of a bracket share one. */
import type { ClientStrategyPlan } from '../people/client-strategies';
import type { Click, Person } from '../people/person';
import type { Evidence } from '.';

/** A changed order and a stop-loss that was put back have endings of their own. */
export const rootOf = (orderRef: string | null) =>
  (orderRef ?? '').replace(/~[0-9a-z]{8}$/, '').replace(/-(SL|TP)$/, '');

/** Whether a person has sent the order from the ticket, perhaps for a Python strategy's signal. */
export const isByHand = (orderRef: string | null) => /^(MANUAL|PYSTRAT)-/.test(orderRef ?? '');

/** A client strategy's order names the strategy, the symbol and the time of the match. */
export const findStrategy = (
  strategies: readonly ClientStrategyPlan[],
  orderRef: string | null,
): ClientStrategyPlan | undefined =>
  strategies[Number(/^strategy:s(\d+):/.exec(orderRef ?? '')?.[1]) - 1];

export const findMatchTime = (orderRef: string) =>
  Date.parse(rootOf(orderRef).slice(-'2026-12-28T14:25:00.000Z'.length));

/** Whether exits that wait at the broker, such as for the market to open, close the whole position. */
export function isClosing({ trades, ledger }: Evidence, symbol: string): boolean {
  const shares = trades.openOrders
    .filter(
      (order) =>
        order.symbol === symbol &&
        order.action === 'SELL' &&
        order.parentId === null &&
        order.auxPrice === null &&
        !isByHand(order.orderRef),
    )
    .reduce((sum, { remaining }) => sum + remaining, 0);
  return shares > 0 && shares >= (ledger.holdings.get(symbol)?.quantity ?? 0);
}

/** Returns the clicks that may have sent the order, oldest first. */
export function findClicks(
  { clicks }: Person,
  { orderRef, symbol }: { orderRef: string | null; symbol: string },
): Click[] {
  const reference = rootOf(orderRef);
  // Without a signal, the reference tells when the order reached the server.
  const sentAt = Number(/^MANUAL-(\d+)$/.exec(reference)?.[1]);
  return clicks.filter(
    (click) =>
      !click.isEdit &&
      click.symbol === symbol &&
      (sentAt ? click.orderRef === null && click.at <= sentAt : click.orderRef === reference),
  );
}
