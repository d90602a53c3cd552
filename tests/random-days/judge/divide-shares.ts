/** Divides the shares of one symbol among the strategies and the user, by the broker's fills. */
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import type { PlacedOrder } from '../brokers/broker';
import type { Computer, Look } from '../day/computer';
import { mergeByTime, type EnteredPosition, type Fill, type Holding } from './ledger';
import { isBeyond, ownPriceOf } from './prices';
import { clientStrategyOf } from './references';

export interface ClosedTrade {
  owner: string;
  /** Whose order has closed it. */
  sender: string;
  orderId: string;
  closedAt: number;
  quantity: number;
  pnl: number;
  cost: number;
}

export const USER = 'user';

interface Account {
  computer: Pick<Computer, 'broker' | 'market' | 'person' | 'looks'>;
  signals: readonly StrategySignal[];
  /** Leaves out what has happened later. */
  until?: number;
}

export function divideShares(
  symbol: string,
  { computer: { broker, market, person, looks }, signals, until = Infinity }: Account,
) {
  const owners = new Map<string, Holding>();
  const sharesOf = (owner: string) => owners.get(owner)?.quantity ?? 0;
  const trades: ClosedTrade[] = [];
  /** Whoever has cancelled them before has made it an order like any other. */
  const hasExits = ({ orderId, time }: Pick<Fill, 'orderId' | 'time'>) =>
    broker
      .listOrders()
      .some(
        ({ id, entryId }) =>
          entryId === orderId &&
          !person.cancels.some((cancel) => cancel.orderId === id && cancel.at < time),
      );
  const isLeg = (id: string) =>
    broker.listOrders().some((order) => order.id === id && order.entryId !== null);
  /** A part of a share, which only the user can have, stays theirs. */
  const wholeSharesOf = (owner: string) => Math.trunc(sharesOf(owner));

  const findSignal = (orderRef: string | null) =>
    signals.find(({ id }) => orderRef?.startsWith(`PYSTRAT-${id}`));
  const senderOf = (orderRef: string | null) =>
    findSignal(orderRef)?.strategyId ?? clientStrategyOf(orderRef) ?? USER;

  /**
   * Returns how many shares a person closes at market in place of a strategy's stop-losses, which can't fill since
   * the price has jumped over them: as many as these are for less since.
   */
  function countReplaced({ orderId, side }: Fill, owner: string): number {
    const sale = broker.listOrders().find(({ id }) => id === orderId);
    if (!sale || senderOf(sale.orderRef) !== USER || ownPriceOf(sale) !== null) return 0;
    const { placedAt } = sale;
    const latest = market.latestPrice(symbol, placedAt);
    const listStops = (look?: Look) =>
      (look?.orders ?? [])
        .filter((order) => order.symbol === symbol && order.side === side)
        .filter(({ orderRef, stopPrice }) => stopPrice !== null && senderOf(orderRef) === owner);
    const count = (orders: readonly PlacedOrder[]) =>
      orders.reduce((sum, order) => sum + order.quantity - order.filled, 0);
    const before = looks.findLast(({ at }) => at <= placedAt);
    const stops = listStops(before);
    const isNew = ({ entryId }: PlacedOrder) =>
      broker.listOrders().some(({ id, placedAt: at }) => id === entryId && at > (before?.at ?? 0));
    // One that was only moved to where it can fill is for as many as before.
    const left = listStops(looks.find(({ at }) => at > placedAt)).filter((stop) => !isNew(stop));
    return Math.min(
      count(stops.filter((stop) => isBeyond(stop)(latest))),
      count(stops) - count(left),
    );
  }

  function trade(fill: Fill): void {
    const { orderId, orderRef, side, quantity, price, time } = fill;
    const signal = findSignal(orderRef);
    const isEntry = signal?.kind === 'entry' && signal.side === side && !isLeg(orderId);
    const client = clientStrategyOf(orderRef);
    const sender = senderOf(orderRef);
    let left = side === 'buy' ? quantity : -quantity;
    // What has exits of its own opens a position beside those of others, and its exits close just that.
    const isBracket = hasExits(fill) || (isLeg(orderId) && wholeSharesOf(USER) * left > 0);
    const others = isBracket ? [] : [...owners.keys()];
    const isOwnBracket = client !== undefined && hasExits(fill);
    const replaced = others.flatMap((owner) => {
      const shares = owner === USER ? 0 : countReplaced(fill, owner);
      return shares > 0 ? { owner, shares } : [];
    });
    const inTurn = isEntry || isOwnBracket ? [sender] : new Set([sender, USER, ...others]);
    for (const { owner, shares } of [
      ...replaced,
      ...[...inTurn].map((one) => ({ owner: one, shares: Infinity })),
    ]) {
      const own = owners.get(owner);
      const held = wholeSharesOf(owner);
      // What isn't the strategy's own is the user's, and only then what else the account shows.
      const shown = [...owners.keys()].reduce((sum, one) => sum + wholeSharesOf(one), 0);
      const isOwn = owner === sender || owner === USER;
      if (!own || held * left >= 0 || (!isOwn && shown * left >= 0)) continue;
      const most = Math.min(shares, Math.abs(held), isOwn ? Infinity : Math.abs(shown));
      const closed = Math.trunc(Math.sign(left) * Math.min(Math.abs(left), most));
      if (closed === 0) continue;
      const { averagePrice } = own;
      const pnl = (averagePrice - price) * closed;
      const cost = Math.abs(closed) * averagePrice;
      trades.push({
        owner,
        sender,
        orderId,
        closedAt: time,
        quantity: Math.abs(closed),
        pnl,
        cost,
      });
      own.quantity += closed;
      left -= closed;
      if (own.quantity === 0) owners.delete(owner);
    }
    if (left === 0) return;
    const opener = isEntry || (client !== undefined && !isLeg(orderId)) ? sender : USER;
    const before = owners.get(opener) ?? { quantity: 0, averagePrice: 0 };
    const total = before.quantity + left;
    const averagePrice = (before.quantity * before.averagePrice + left * price) / total;
    owners.set(opener, { quantity: total, averagePrice });
  }

  const rankOf = (event: Fill | EnteredPosition) => {
    if (!('orderId' in event)) return 1;
    return hasExits(event) ? 0 : isLeg(event.orderId) ? 2 : 1;
  };
  const events = mergeByTime(broker.listFills(), broker.changes.list)
    .filter((event) => event.symbol === symbol && event.time <= until)
    // Of several at one price, those come first that others may close, and last the exits that close the rest.
    .sort((one, next) => one.time - next.time || rankOf(one) - rankOf(next));
  for (const event of events) {
    if ('side' in event) {
      trade(event);
      continue;
    }
    // Whatever the user enters in the simulation is theirs.
    const split = market.splits.find(({ at }) => at === event.time);
    const factor = event.isAdded ? 1 : (split?.factor ?? 0);
    let left = event.quantity;
    for (const [owner, own] of owners) {
      // Parts of shares, which are paid out, aren't a strategy's.
      own.quantity = Math.trunc(own.quantity * factor);
      own.averagePrice /= factor;
      if (own.quantity === 0) owners.delete(owner);
      if (owner !== USER) left -= own.quantity;
    }
    owners.set(USER, { quantity: left, averagePrice: event.averagePrice });
  }
  return { trades, sharesOf };
}
