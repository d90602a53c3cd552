/** What the references of orders tell. All orders of a bracket share one. */
import { groupBy } from '../../../app/shared/group-by';
import { SITE_REFERENCE, type PlacedOrder } from '../brokers/broker';
import type { Evidence } from '.';
import { sidesOf } from '../strategies';
import type { Click, Person } from '../people/person';

/** From the click to the server: the ticket first asks which account is active. */
const MAX_WAY_MS = 10_000;

/** Until every window shows another account, and its strategies see that. */
export const ACCOUNT_CHANGE_MS = 90_000;

/** A changed order, an exit beside others, and a stop-loss that was put back have endings of their own. */
export const rootOf = (orderRef: string | null) =>
  (orderRef ?? '').replace(/~[0-9a-z]{8}$/, '').replace(/(-BESIDE)?(-(SL|TP))?$/, '');

/** Whether it has taken the place of an order, or of a stop-loss that gave way. */
export const isChange = ({
  orderRef,
  entryId,
}: Pick<PlacedOrder, 'orderRef'> & Partial<PlacedOrder>) =>
  /~[0-9a-z]{8}$/.test(orderRef ?? '') || (entryId === null && /-SL$/.test(orderRef ?? ''));

/** Each entry with its exits. */
export const groupOrders = (orders: readonly PlacedOrder[]) =>
  groupBy(orders, ({ orderRef }) => rootOf(orderRef));

/** Whether a person has sent the order at the broker's site. */
export const isFromSite = (orderRef: string | null) =>
  orderRef?.startsWith(SITE_REFERENCE) ?? false;

/** Whether a person has sent the order: from the ticket, perhaps for a Python strategy's signal, or there. */
export const isByHand = (orderRef: string | null) =>
  /^(MANUAL|PYSTRAT)-/.test(orderRef ?? '') || isFromSite(orderRef);

/** Returns the id of the client strategy that has sent the order. */
export const clientStrategyOf = (orderRef: string | null): string | undefined =>
  /^strategy:(s\d+):/.exec(orderRef ?? '')?.[1];

/** A client strategy's reference ends with the time of the match. */
export const findMatchTime = (orderRef: string) =>
  Date.parse(rootOf(orderRef).slice(-'2026-12-28T14:25:00.000Z'.length));

/** As long as windows may need to learn of an order and its fills. */
export const NEWS_MS = 20_000;

/** A fill doesn't tell when its order was placed. */
type Traded = Pick<PlacedOrder, 'orderRef' | 'symbol' | 'side'> & { placedAt?: number };

/** Returns the click that has sent the order, or the entry to which it belongs. */
export function findClick(
  { clicks, clock }: Person,
  { orderRef, symbol, placedAt = Infinity }: Omit<Traded, 'side'>,
): Click | undefined {
  const reference = rootOf(orderRef);
  // Without a signal, the reference tells when the order reached the server.
  const sentAt = Number(/^MANUAL-(\d+)$/.exec(reference)?.[1]);
  return clicks.findLast(
    (click) =>
      click.symbol === symbol &&
      (sentAt
        ? click.orderRef === null &&
          click.at <= sentAt &&
          clock.countAwakeMs(click.at, sentAt) < MAX_WAY_MS
        : click.orderRef === reference && click.at <= placedAt),
  );
}

/** How long the server may try to reach the broker, which may take 5 seconds for each of many replies. */
export const MAX_ANSWER_MS = 90_000;

/** Whether an order or a fill was to close a position: as its person or strategy wanted it. */
export function isExit({ plan, computer }: Evidence, order: Traded): boolean {
  if (!isByHand(order.orderRef)) return order.side === sidesOf[plan.direction][1];
  const click = findClick(computer.person, order);
  // A bracket's exits are on the other side than their entry.
  return click !== undefined && (click.isSignalExit || click.side !== order.side);
}
