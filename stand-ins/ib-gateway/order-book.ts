/*
 * Keeps the orders and fills of all clients and takes each order through its life. `place` adds an
 * order as held; the last one of a group releases them all, and each is then reviewed and becomes
 * active, inactive or refused. `tryFill` decides whether an active order trades, `fill` books the
 * shares, and `end` closes the order. Nothing here runs on a timer except the delayed reason of a
 * refusal, so the owner must call `match` whenever prices or time have moved. Orders are changed
 * in place, and the events tell the owner about it.
 */
import { formatEtTimestamp } from '../../app/shared/market-time';
import { partsOf } from './contracts';
import type { Market } from './market';
import {
  findFault,
  isOpen,
  isStop,
  type Execution,
  type Order,
  type OrderTerms,
  type Refusal,
} from './orders';
import { findOpening, type TradingHours } from './trading-hours';

/** The reason for a rejection may arrive this long after the order's new status. */
const reasonDelayMs = 500;

/**
 * The book calls these synchronously, after it has changed the order. `refused` also carries
 * messages about orders that live on, such as the warning 399.
 */
export interface OrderBookEvents {
  changed(order: Order): void;
  executed(execution: Execution): void;
  corrected(execution: Execution): void;
  refused(clientId: number, orderId: number, refusal: Refusal): void;
  /**
   * The risk check of a submitted or changed order: returns the reason for a rejection, or null.
   */
  review(order: Order): Refusal | null;
  /** Whether the broker must first find the shares for a short sale. */
  lacksShares(order: Order): boolean;
}

/** The orders of all clients. An order id is unique only per client. */
export class OrderBook {
  /**
   * Finished orders stay in the list: exits look up the status of their parent here, and `cancel`
   * tells a finished order from an unknown one.
   */
  readonly orders: Order[] = [];
  readonly executions: Execution[] = [];
  /** Maximum number of shares filled per market check. */
  liquidity = Infinity;
  /** The fills before this one belong to an earlier day of the Gateway. */
  private dayStart = 0;
  /**
   * The lowest id that each client may use for a new order.
   */
  private readonly nextIds = new Map<number, number>();
  /**
   * One counter for permanent ids, fills and bound manual orders, so that none of them gets the
   * same number twice.
   */
  private sequence = 0;

  constructor(
    private readonly market: Market,
    private readonly events: OrderBookEvents,
    private readonly now: () => number,
    private readonly hours: TradingHours,
  ) {}

  nextIdOf(clientId: number): number {
    return this.nextIds.get(clientId) ?? 1;
  }

  find(clientId: number, orderId: number): Order | undefined {
    return this.orders.find((one) => one.clientId === clientId && one.orderId === orderId);
  }

  /**
   * A known id changes that order; a new id adds one.
   */
  place(clientId: number, orderId: number, terms: OrderTerms, transmit: boolean): void {
    const refuse = (refusal: Refusal) => this.events.refused(clientId, orderId, refusal);
    const existing = this.find(clientId, orderId);
    // Ids may skip but not go back: after 7, a new order with id 5 is refused even if 5 was never
    // used. Client 0 is exempt.
    if (!existing && clientId !== 0 && orderId < this.nextIdOf(clientId)) {
      return refuse({ code: 103, text: 'Duplicate order id' });
    }
    const fault = findFault(terms, this.market.quote(terms.symbol, this.now()) !== null);
    if (fault) return refuse(fault);
    if (existing) return this.change(existing, terms);
    // A parent must be placed before its children, by the same client.
    const parent = terms.parentId ? this.find(clientId, terms.parentId) : undefined;
    if (terms.parentId && !parent) {
      return refuse({ code: 135, text: `Can't find order with ID =${terms.parentId}` });
    }
    const order = this.add(clientId, orderId, terms);
    this.nextIds.set(clientId, Math.max(orderId + 1, this.nextIdOf(clientId)));
    // Without `transmit`, the order stays held until a later one of its group is transmitted.
    if (transmit) this.release(order);
  }

  /** Orders entered in TWS belong to client 0 and have no order id until it requests one. */
  placeManually(terms: OrderTerms): Order {
    // Goes without the checks, the review and the group of `place`. It can't fill before the next
    // `match`.
    const order = this.add(0, 0, terms);
    this.activate(order);
    return order;
  }

  bindManualOrders(): void {
    for (const order of this.orders) {
      // Negative, so it can't meet the ids that `nextIdOf` gives out. Orders that are already
      // bound keep their id.
      if (order.clientId === 0 && order.orderId === 0) order.orderId = -++this.sequence;
    }
  }

  cancel(clientId: number, orderId: number): void {
    const order = this.find(clientId, orderId);
    if (!order) {
      const text = `OrderId ${orderId} that needs to be cancelled is not found.`;
      return this.events.refused(clientId, orderId, { code: 10147, text });
    }
    if (!isOpen(order)) {
      const text = `OrderId ${orderId} that needs to be cancelled can not be cancelled, state: ${order.status}.`;
      return this.events.refused(clientId, orderId, { code: 10148, text });
    }
    // The client sees three steps: the pending cancellation, the final status, and then message
    // 202.
    order.status = 'PendingCancel';
    this.events.changed(order);
    this.end(order, 'Cancelled');
    this.events.refused(clientId, orderId, { code: 202, text: 'Order Canceled - reason:' });
  }

  /** In TWS the user can change and cancel the orders of every client. */
  changeManually(order: Order, terms: Partial<OrderTerms>): void {
    this.change(order, { ...order, ...terms });
  }

  cancelManually(order: Order): void {
    this.end(order, 'Cancelled');
    const refusal = { code: 202, text: 'Order Canceled - reason:' };
    // Open children end with the order, but only the order itself gets this message.
    this.events.refused(order.clientId, order.orderId, refusal);
  }

  /** The broker rejects an order that it had accepted, as happens to exits of a filled entry. */
  refuse(order: Order, refusal: Refusal): void {
    // Set before `deactivate`, whose event should already show the refusal.
    order.isRefused = true;
    this.deactivate(order);
    const explain = () => this.events.refused(order.clientId, order.orderId, refusal);
    // `unref` keeps a waiting reason from holding up the end of the process.
    setTimeout(explain, reasonDelayMs).unref();
  }

  /** Activates inactive orders, because shares were found or the obstacle has gone. */
  revive(): void {
    for (const order of this.orders) {
      // Refused orders are inactive too, so they also come back, without another review.
      if (order.status !== 'Inactive') continue;
      this.activate(order);
      this.tryFill(order);
    }
  }

  /** Expires the orders of a past day, and fills what the market allows now. */
  match(): void {
    // Iterates over a copy, so orders that are added meanwhile wait for the next call.
    for (const order of [...this.orders]) {
      if (isOpen(order) && this.hours.hasEnded(order, this.now())) this.end(order, 'Cancelled');
      this.tryFill(order);
    }
  }

  /**
   * Resends the last fill as a correction: with the next suffix of its id, and without commission
   * or P&L. It may be listed before the fill that it corrects.
   */
  correctLastFill(price: number, { isListedFirst = false } = {}): void {
    const last = this.executions.at(-1)!;
    // Splits off the last number: an id that ends in `.02.01` gets the ending `.02.02`. There must
    // have been a fill.
    const [, fill, ending] = /^(.*\.)(\d+)$/.exec(last.execId)!;
    const execId = `${fill}${String(Number(ending) + 1).padStart(2, '0')}`;
    const correction = { ...last, execId, price, avgPrice: price };
    // -1 inserts the correction before the last fill; Infinity is cut to the length of the list
    // and so appends it.
    this.executions.splice(isListedFirst ? -1 : Infinity, 0, correction);
    this.events.corrected(correction);
  }

  startNewDay(): void {
    // Moves only the start of the listing. The earlier fills stay in `executions`.
    this.dayStart = this.executions.length;
  }

  listExecutions(): Execution[] {
    return this.executions.slice(this.dayStart);
  }

  private activate(order: Order): void {
    Object.assign(order, { whyHeld: '', isRefused: false });
    order.status = this.waits(order) ? 'PreSubmitted' : 'Submitted';
    this.events.changed(order);
  }

  private deactivate(order: Order, whyHeld: Order['whyHeld'] = ''): void {
    Object.assign(order, { status: 'Inactive', whyHeld });
    this.events.changed(order);
  }

  private add(clientId: number, orderId: number, terms: OrderTerms): Order {
    const order: Order = {
      ...terms,
      clientId,
      orderId,
      permId: 1_900_000_000 + ++this.sequence,
      status: 'Held',
      filled: 0,
      avgFillPrice: 0,
      triggered: false,
      whyHeld: '',
      isRefused: false,
      placedAt: this.now(),
      doneAt: null,
    };
    // No event yet: a held order is announced only when it is released.
    this.orders.push(order);
    return order;
  }

  private change(order: Order, terms: OrderTerms): void {
    const refuse = (code: number, text: string) =>
      this.events.refused(order.clientId, order.orderId, { code, text });
    if (!isOpen(order)) return refuse(104, 'Cannot modify a filled order.');
    if (terms.symbol !== order.symbol || terms.action !== order.action) {
      return refuse(105, 'Order being modified does not match the original order.');
    }
    // With 40 shares filled, a new quantity of 40 is refused and 41 is accepted.
    if (terms.totalQuantity <= order.filled) {
      return refuse(201, 'Order rejected - reason:the new quantity is already filled');
    }
    const before = { ...order };
    // The new terms are in place and reported before the review, which reads them from the order.
    // After a refusal, the old ones are put back and reported again.
    Object.assign(order, terms);
    this.events.changed(order);
    const refusal = this.events.review(order);
    if (refusal) {
      Object.assign(order, before);
      this.events.changed(order);
      return refuse(refusal.code, refusal.text);
    }
    this.tryFill(order);
  }

  /** The last order of a group submits all of them. */
  private release(last: Order): void {
    // If entry 10 has the exits 11 and 12, transmitting 12 finds the group by its parent's id, 10.
    // An order without a parent leads its own group.
    const groupId = last.parentId || last.orderId;
    const group = this.orders.filter(
      (one) =>
        one.clientId === last.clientId &&
        one.status === 'Held' &&
        (one.orderId === groupId || one.parentId === groupId),
    );
    for (const order of group) {
      const refusal = this.events.review(order);
      if (refusal) {
        this.refuse(order, refusal);
        // A refusal doesn't stop the rest of the group from being reviewed.
        continue;
      }
      if (this.events.lacksShares(order)) this.holdForShares(order);
      else this.activate(order);
      // Outside its hours the order stays active and the client only gets a warning.
      if (this.hours.mayTrade(order, this.now())) continue;
      const opening = formatEtTimestamp(findOpening(order, this.now()))!.replace(
        'ET',
        'US/Eastern',
      );
      const text = `Order Message:\n${order.action} ${order.totalQuantity} ${order.symbol}\nWarning: your order will not be placed at the exchange until ${opening}`;
      this.events.refused(order.clientId, order.orderId, { code: 399, text });
    }
    // Comes after the first loop because the fill of an entry tries its exits at once, and they
    // must no longer be held by then.
    for (const order of group) this.tryFill(order);
  }

  private holdForShares(order: Order): void {
    this.deactivate(order, 'locate');
    const text =
      'Order held while securities are located.: Shares for this order are not immediately available for short sale.';
    this.events.refused(order.clientId, order.orderId, { code: 404, text });
  }

  /**
   * A partly filled parent still holds its children back.
   */
  private waits(order: Order): boolean {
    const parent = order.parentId ? this.find(order.clientId, order.parentId) : undefined;
    return (
      (parent !== undefined && parent.status !== 'Filled') ||
      !this.hours.mayTrade(order, this.now()) ||
      (isStop(order) && !order.triggered)
    );
  }

  private tryFill(order: Order): void {
    if (order.status !== 'PreSubmitted' && order.status !== 'Submitted') return;
    if (!this.hours.mayTrade(order, this.now())) return;
    const quote = this.market.quote(order.symbol, this.now());
    if (!quote) return;
    const buys = order.action === 'BUY';
    const { lmtPrice, orderType } = order;
    const parent = order.parentId ? this.find(order.clientId, order.parentId) : undefined;
    // Comes before the stop is checked, so that an exit can't be triggered by prices from before
    // its entry was filled.
    if (parent && parent.status !== 'Filled') return;
    if (isStop(order) && !order.triggered) {
      const stopPrice = order.trailStopPrice ?? order.auxPrice!;
      // Once triggered, a stop stays so, even if the price turns back. A buy stop at 105 triggers
      // at 105 or above, a sell stop at 95 at 95 or below.
      order.triggered = buys ? quote.last >= stopPrice : quote.last <= stopPrice;
    }
    if (this.waits(order)) return;
    if (order.status !== 'Submitted') {
      // Reported before the fill, so that the client sees a triggered stop become active first.
      order.status = 'Submitted';
      this.events.changed(order);
    }
    const price = buys ? quote.ask : quote.bid;
    // Also applies to stop orders with a limit. A buy limit of 100 waits while the ask is 100.5,
    // and pays 99 if the ask is 99.
    if (orderType.includes('LMT') && (buys ? price > lmtPrice! : price < lmtPrice!)) return;
    this.fill(order, price);
  }

  private fill(order: Order, price: number): void {
    // With a liquidity of 100, an order for 300 shares needs three market checks.
    const shares = Math.min(order.totalQuantity - order.filled, this.liquidity);
    if (shares <= 0) return;
    // Weighted by shares: 100 at 10 and then 50 at 13 give 1650 / 150 = 11.
    const paid = order.avgFillPrice * order.filled + price * shares;
    order.filled += shares;
    order.avgFillPrice = paid / order.filled;
    const execution: Execution = {
      order,
      execId: `0000e0d5.${order.permId.toString(16)}.${String(++this.sequence).padStart(2, '0')}.01`,
      at: this.now(),
      shares,
      price,
      cumQty: order.filled,
      avgPrice: order.avgFillPrice,
    };
    this.executions.push(execution);
    // The new status goes out before the execution that caused it.
    if (order.filled < order.totalQuantity) this.events.changed(order);
    else this.end(order, 'Filled');
    this.events.executed(execution);
    for (const symbol of partsOf(order.symbol)) {
      const at = this.market.quote(symbol, this.now())!.last;
      const execId = `0000e0d5.${order.permId.toString(16)}.${++this.sequence}.01`;
      // Each part is listed as a fill of its own, at its own last price. The copied order carries
      // the part's symbol and leaves the real order untouched.
      const part = { ...execution, order: { ...order, symbol }, execId, price: at, avgPrice: at };
      this.executions.push(part);
      this.events.executed(part);
    }
    if (order.status !== 'Filled') {
      // The shares that one exit has sold must not be sold again by the other.
      for (const other of this.orders) {
        const isTwin = other !== order && order.parentId && other.parentId === order.parentId;
        if (!isTwin || other.clientId !== order.clientId || !isOpen(other)) continue;
        // If one of two exits for 100 shares sells 30, the other is reduced to 70.
        other.totalQuantity -= shares;
        this.events.changed(other);
      }
      return;
    }
    for (const other of [...this.orders]) {
      if (other.clientId !== order.clientId) continue;
      // The entry is now filled, so its waiting children may trade at this same check.
      if (other.parentId === order.orderId) this.tryFill(other);
      // One exit taken closes the other.
      else if (order.parentId && other.parentId === order.parentId && isOpen(other)) {
        this.end(other, 'Cancelled');
      }
    }
  }

  private end(order: Order, status: 'Filled' | 'Cancelled'): void {
    order.status = status;
    order.doneAt = this.now();
    this.events.changed(order);
    // The children of a filled order stay open, for they are its exits. Those of a cancelled order
    // have nothing left to close.
    if (status === 'Filled') return;
    for (const child of this.orders) {
      if (child.clientId === order.clientId && child.parentId === order.orderId && isOpen(child)) {
        // Calls itself, so the children of a child end as well.
        this.end(child, 'Cancelled');
      }
    }
  }
}
