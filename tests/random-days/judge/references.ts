/** What the references of orders tell. All orders of a bracket share one. */
import { SITE_REFERENCE, type PlacedOrder } from '../brokers/broker';
import type { Evidence } from '.';
import { sidesOf } from '../strategies';
import type { Click, Person } from '../people/person';

/** From the click to the server: the ticket first asks which account is active. */
const MAX_WAY_MS = 10_000;

/** Until every window shows another account, and its strategies see that. */
export const ACCOUNT_CHANGE_MS = 90_000;

/** A changed order and a stop-loss that was put back have endings of their own. */
export const rootOf = (orderRef: string | null) =>
  (orderRef ?? '').replace(/~[0-9a-z]{8}$/, '').replace(/-(SL|TP)$/, '');

/** Whether it has taken the place of an order, or of a stop-loss that gave way. */
export const isChange = ({ orderRef }: Pick<PlacedOrder, 'orderRef'>) =>
  /~[0-9a-z]{8}$/.test(orderRef ?? '');

/** Each entry with its exits. */
export function groupOrders(orders: readonly PlacedOrder[]): Map<string, PlacedOrder[]> {
  const groups = new Map<string, PlacedOrder[]>();
  for (const order of orders) {
    const reference = rootOf(order.orderRef);
    groups.set(reference, [...(groups.get(reference) ?? []), order]);
  }
  return groups;
}

/** Whether a person has sent the order at the broker's site. */
export const isFromSite = (orderRef: string | null) =>
  orderRef?.startsWith(SITE_REFERENCE) ?? false;

/** Whether a person has sent the order: from the ticket, perhaps for a Python strategy's signal, or there. */
export const isByHand = (orderRef: string | null) =>
  /^(MANUAL|PYSTRAT)-/.test(orderRef ?? '') || isFromSite(orderRef);

/** A client strategy's reference ends with the time of the match. */
export const findMatchTime = (orderRef: string) =>
  Date.parse(rootOf(orderRef).slice(-'2026-12-28T14:25:00.000Z'.length));

/** As long as windows may need to learn of an order and its fills. */
export const NEWS_MS = 20_000;

/** Whether exits that wait at the broker, such as for the market to open, close the whole position. */
function isClosing({ orders, ledger, plan }: Evidence, symbol: string): boolean {
  const [, exitSide] = sidesOf[plan.direction];
  const shares = orders
    .filter(
      (order) =>
        order.isOpen &&
        order.symbol === symbol &&
        order.side === exitSide &&
        order.entryId === null &&
        order.stopPrice === null &&
        !isByHand(order.orderRef),
    )
    .reduce((sum, { quantity, filled }) => sum + quantity - filled, 0);
  return shares > 0 && shares >= Math.abs(ledger.holdings.get(symbol)?.quantity ?? 0);
}

interface Owner {
  id: string;
  symbol: string;
}

const isOrderOf = (owner: Owner, { symbol, orderRef }: PlacedOrder): boolean =>
  symbol === owner.symbol && (orderRef?.startsWith(`strategy:${owner.id}:`) ?? false);

/** What windows show of a strategy's orders that nobody has sent. */
const listUnsent = ({ computer }: Evidence, { id, symbol }: Owner) =>
  computer.windows
    .flatMap((window) => [
      ...window.listApprovals(),
      ...window.listFailures(),
      ...window
        .listRecords()
        .filter(({ status }) => ['rejected', 'expired', 'error'].includes(status)),
    ])
    .filter((record) => record.strategyId === id && record.symbol === symbol);

/** Whether a window says for what the strategy waits, such as for another account. */
const isWaiting = ({ computer }: Evidence, { id }: Owner) =>
  computer.windows.some((window) =>
    window.listRuns().some(({ strategy, waitsFor }) => strategy.id === id && waitsFor !== null),
  );

/** Whether a strategy has sent an exit since, or a window shows what became of it. */
export function isExitHandled(evidence: Evidence, owner: Owner, since: number): boolean {
  const [, exitSide] = sidesOf[evidence.plan.direction];
  const isSent = evidence.orders.some(
    (order) =>
      order.side === exitSide &&
      order.entryId === null &&
      isOrderOf(owner, order) &&
      findMatchTime(order.orderRef!) >= since,
  );
  return (
    isSent ||
    isWaiting(evidence, owner) ||
    isClosing(evidence, owner.symbol) ||
    listUnsent(evidence, owner).some(({ payload }) => payload.intent === 'exit')
  );
}

/** Whether an entry of the strategy can still fill. */
export const isEntryOpen = ({ orders, plan }: Evidence, owner: Owner): boolean =>
  orders.some(
    (order) => order.side === sidesOf[plan.direction][0] && order.isOpen && isOrderOf(owner, order),
  );

/** Whether an entry works at the broker, or a window shows why there is none. */
export const isEntryHandled = (evidence: Evidence, owner: Owner): boolean =>
  isEntryOpen(evidence, owner) ||
  isWaiting(evidence, owner) ||
  listUnsent(evidence, owner).some(({ payload }) => payload.intent !== 'exit');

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

/** Whether an order or a fill was to close a position: as its person or strategy wanted it. */
export function isExit({ plan, computer }: Evidence, order: Traded): boolean {
  if (!isByHand(order.orderRef)) return order.side === sidesOf[plan.direction][1];
  const click = findClick(computer.person, order);
  // A bracket's exits are on the other side than their entry.
  return click !== undefined && (click.isSignalExit || click.side !== order.side);
}
