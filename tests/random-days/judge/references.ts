/** What the references of orders tell. All orders of a bracket share one. */
import type { Click, Person } from '../people/person';

/** A changed order and a stop-loss that was put back have endings of their own. */
export const rootOf = (orderRef: string | null) =>
  (orderRef ?? '').replace(/~[0-9a-z]{8}$/, '').replace(/-SL$/, '');

/** Whether a person has sent the order from the ticket, perhaps for a Python strategy's signal. */
export const isByHand = (orderRef: string | null) => /^(MANUAL|PYSTRAT)-/.test(orderRef ?? '');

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
