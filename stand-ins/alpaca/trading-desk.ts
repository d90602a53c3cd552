import { endOfDayOrder, findAlpacaAsset, type Market } from '../market-feed';
import { AlpacaError, unprocessable } from './errors';
import { isFractional, readOrderRequest, readReplacement } from './order-request';
import { mayTrade, priceFor, reachesStop } from './order-rules';
import {
  createOrder,
  isOpen,
  remainingOf,
  roundShares,
  type Fill,
  type Order,
  type OrderStatus,
  type OrderTerms,
} from './orders';
import type { Portfolio } from './portfolio';

export interface TradingDeskOptions {
  market: Market;
  portfolio: Portfolio;
  /** Remaining buying power in dollars. */
  buyingPower: () => number;
  now: () => number;
}

/** Large orders fill in parts: at most this share of the daily volume per market check. */
const depth = 1 / 20_000;
const roundLot = 100;
const pausedStatuses: OrderStatus[] = ['done_for_day', 'stopped', 'suspended'];
const isPending = ({ status }: Order) =>
  status === 'pending_cancel' || status === 'pending_replace';
const unreplaceableStatuses: OrderStatus[] = [
  ...(['accepted', 'pending_new', 'pending_cancel', 'pending_replace'] as const),
];

/** Accepts orders and fills them at market prices. */
export function createTradingDesk({ market, portfolio, buyingPower, now }: TradingDeskOptions) {
  const orders: Order[] = [];
  /** Oldest first. */
  const fills: Fill[] = [];
  /** Accepted replacements that aren't confirmed yet, with the status of the old order. */
  const replacements = new Map<Order, { replaced: Order; status: OrderStatus }>();
  let confirmationDelayMs = 0;
  const toReject = new Set<Order>();
  /** Tells which order will be rejected next, and no other one after it. */
  let isToReject: ((order: Order) => boolean) | null = null;
  let isNextStopRejected = false;
  let liquidity = Infinity;

  function instrumentOf(symbol: string) {
    const instrument = findAlpacaAsset(market, symbol);
    if (!instrument) throw unprocessable(`asset "${symbol}" not found`);
    return instrument;
  }

  const askOf = (symbol: string) => market.quote(instrumentOf(symbol), now()).ask;

  /** A market that never closes counts as always in regular hours. */
  function phaseOf({ symbol }: Order) {
    return market.alwaysOpen ? 'regular' : market.phaseNow(instrumentOf(symbol), now());
  }

  const confirmation = () => ({ updatedAt: now(), confirmedAt: now() + confirmationDelayMs });

  function end(order: Order, status: 'canceled' | 'expired'): void {
    if (!isOpen(order)) return;
    const at = now();
    Object.assign(order, { status, updatedAt: at });
    if (status === 'canceled') order.canceledAt = at;
    else order.expiredAt = at;
    for (const leg of order.legs) end(leg, 'canceled');
    // When one leg ends, the other is cancelled, unless the first one has filled.
    for (const sibling of order.parent?.legs ?? []) end(sibling, 'canceled');
  }

  function fill(order: Order, quantity: number, price: number): void {
    const at = now();
    portfolio.fill(order.symbol, order.side, quantity, price);
    fills.push({ order, quantity, price, time: at });
    order.filled = roundShares(order.filled + quantity);
    order.filledValue += quantity * price;
    order.updatedAt = at;
    const siblings = (order.parent?.legs ?? []).filter((leg) => leg !== order);
    if (remainingOf(order) > 0) {
      if (!isPending(order)) order.status = 'partially_filled';
      // The shares that one leg has sold must not be sold again by the other.
      for (const sibling of siblings) sibling.quantity -= quantity;
      return;
    }
    Object.assign(order, { status: 'filled', filledAt: at });
    for (const sibling of siblings) end(sibling, 'canceled');
    for (const leg of order.legs.filter(isOpen)) {
      // The stop is held while the take-profit works, but still triggers.
      if (order.legs.length === 1 || leg.type === 'limit') leg.status = 'new';
      if (isNextStopRejected && leg.type !== 'limit') {
        leg.status = 'rejected';
        isNextStopRejected = false;
      }
      leg.updatedAt = at;
    }
  }

  function reject(order: Order): void {
    Object.assign(order, { status: 'rejected', updatedAt: now() });
    for (const leg of order.legs) end(leg, 'canceled');
  }

  /**
   * The new order starts without the old one's fills, for the full quantity. It is rejected if the
   * old one has ended or filled as much meanwhile.
   */
  function settleReplacement(successor: Order): void {
    const { replaced, status } = replacements.get(successor)!;
    replacements.delete(successor);
    const isLate = !isOpen(replaced) || replaced.filled >= successor.quantity;
    if (toReject.delete(successor) || isLate) {
      reject(successor);
      replaced.replacedBy = null;
      if (isOpen(replaced)) replaced.status = replaced.filled > 0 ? 'partially_filled' : status;
      return;
    }
    const at = now();
    const { legs, parent } = replaced;
    Object.assign(replaced, { status: 'replaced', replacedAt: at, updatedAt: at, legs: [] });
    // Its own cancellation may be pending already.
    if (successor.status === 'pending_new') successor.status = status === 'held' ? status : 'new';
    successor.legs = legs;
    for (const leg of legs) {
      leg.parent = successor;
      leg.quantity = successor.quantity;
    }
    if (parent) parent.legs = parent.legs.map((leg) => (leg === replaced ? successor : leg));
  }

  function work(order: Order): void {
    const time = now();
    const isConfirmed = time >= order.confirmedAt;
    if (replacements.has(order)) {
      if (isConfirmed) settleReplacement(order);
      return;
    }
    if (toReject.delete(order)) return reject(order);
    if (pausedStatuses.includes(order.status)) return;
    const { parent, timeInForce } = order;
    if (!isOpen(order) || (parent && parent.status !== 'filled')) return;
    if (order.status === 'pending_cancel' && isConfirmed) return end(order, 'canceled');
    if (order.status === 'pending_replace' && isConfirmed) return;
    if (timeInForce !== 'gtc' && time >= endOfDayOrder(order)) return end(order, 'expired');
    const instrument = instrumentOf(order.symbol);
    if (!mayTrade(order, phaseOf(order), time)) return;
    if (order.status === 'accepted' || order.status === 'pending_new') {
      Object.assign(order, { status: 'new', updatedAt: time });
      return;
    }
    const quote = market.quote(instrument, time);
    order.triggered ||= reachesStop(order, quote);
    const price = order.triggered ? priceFor(order, quote) : null;
    if (order.notional !== null && price !== null && order.filled === 0) {
      order.quantity = roundShares(order.notional / price);
    }
    const available = Math.max(roundLot, Math.ceil(instrument.dailyVolume * depth));
    const quantity = Math.min(remainingOf(order), available, liquidity);
    const mustBeWhole = timeInForce === 'fok' && quantity < remainingOf(order);
    if (price !== null && quantity > 0 && !mustBeWhole) fill(order, quantity, price);
    if (timeInForce === 'ioc' || timeInForce === 'fok') end(order, 'canceled');
  }

  /**
   * Rejects a sale of shares that other orders are already selling, because it would open a short
   * position.
   */
  function checkMeans(terms: OrderTerms): void {
    const { symbol, side, quantity, limitPrice, stopPrice } = terms;
    const held = portfolio.quantityOf(symbol);
    const closes = side === 'sell' ? Math.max(0, held) : Math.max(0, -held);
    if (closes > 0) {
      const reserved = orders
        .filter((order) => isOpen(order) && order.symbol === symbol && order.side === side)
        // Of two legs only one will trade, and none before there is something to close.
        .filter(
          ({ id, parent }) => !parent || (parent.status === 'filled' && parent.legs[0]?.id === id),
        )
        .reduce((sum, order) => sum + remainingOf(order), 0);
      const available = Math.max(0, closes - reserved);
      if (quantity > available) {
        const message = `insufficient qty available for order (requested: ${quantity}, available: ${available})`;
        const details = { existing_qty: String(closes), held_for_orders: String(reserved), symbol };
        throw new AlpacaError(403, 40310000, message, details);
      }
      return;
    }
    if (side === 'sell' && isFractional(terms)) {
      throw unprocessable('fractional orders cannot be sold short');
    }
    const price = limitPrice ?? stopPrice ?? askOf(symbol);
    const [cost, power] = [quantity * price, buyingPower()];
    if (cost > power) {
      const details = { buying_power: power.toFixed(2), cost_basis: cost.toFixed(2) };
      throw new AlpacaError(403, 40310000, 'insufficient buying power', details);
    }
  }

  /** A bracket's exits may be on the opposite side. */
  function checkOpposites({ symbol, side, type, limitPrice }: OrderTerms): void {
    const opposites = orders.filter(
      (order) => isOpen(order) && !order.parent && order.symbol === symbol && order.side !== side,
    );
    if (opposites.length === 0) return;
    if (portfolio.quantityOf(symbol) === 0) {
      const message =
        side === 'buy'
          ? 'cannot open a long buy while a short sell order is open'
          : 'cannot open a short sell while a long buy order is open';
      throw new AlpacaError(403, 40310000, message);
    }
    const direction = side === 'buy' ? 1 : -1;
    const crosses = (other: Order) =>
      type === 'market' ||
      other.type === 'market' ||
      (type === 'limit' &&
        other.type === 'limit' &&
        direction * (limitPrice! - other.limitPrice!) >= 0);
    if (opposites.some(crosses)) {
      throw unprocessable('potential wash trade detected. use complex orders');
    }
  }

  /** The stop must be beyond both the entry price and the market price. */
  function checkStopLoss({ symbol, side, limitPrice }: OrderTerms, stopLoss: OrderTerms | null) {
    if (!stopLoss) return;
    const { price } = market.quote(instrumentOf(symbol), now()).trade;
    const direction = side === 'buy' ? 1 : -1;
    for (const base of [price, limitPrice ?? price]) {
      if (direction * (base - stopLoss.stopPrice!) < 0.01 - 1e-9) {
        throw unprocessable(`stop_loss.stop_price must be 0.01 or more beyond ${base}`);
      }
    }
  }

  function checkClientOrderId(clientOrderId: string): void {
    if (orders.some((order) => order.clientOrderId === clientOrderId)) {
      throw new AlpacaError(422, 40010001, 'client_order_id must be unique');
    }
  }

  function accept(order: Order): Order {
    if (!order.parent && !mayTrade(order, phaseOf(order), now())) order.status = 'accepted';
    orders.push(order, ...order.legs);
    if (isToReject?.(order)) {
      toReject.add(order);
      isToReject = null;
    }
    return order;
  }

  function find(id: string): Order {
    const order = orders.find((candidate) => candidate.id === id);
    if (!order) throw new AlpacaError(404, 40410000, `order not found for ${id}`);
    return order;
  }

  function findOpen(id: string): Order {
    const order = find(id);
    if (!isOpen(order)) throw unprocessable(`order is already in "${order.status}" state`);
    return order;
  }

  return {
    orders,
    fills,
    find,

    submit: (body: unknown): Order => {
      const { terms, orderClass, takeProfit, stopLoss } = readOrderRequest(body, askOf);
      instrumentOf(terms.symbol);
      checkClientOrderId(terms.clientOrderId);
      checkMeans(terms);
      checkOpposites(terms);
      checkStopLoss(terms, stopLoss);
      const order = createOrder(terms, now());
      order.orderClass = orderClass;
      order.legs = [takeProfit, stopLoss]
        .filter((leg) => leg !== null)
        .map((leg) => createOrder(leg, now(), order));
      return accept(order);
    },

    /** Applied as soon as it is confirmed; until then the order may still fill. */
    cancel: (id: string): void => {
      const order = findOpen(id);
      if (order.parent && order.parent.status !== 'filled') end(order, 'canceled');
      else Object.assign(order, { status: 'pending_cancel', ...confirmation() });
    },

    /** Ends all open orders of a symbol, as before a reverse split. */
    endAll: (symbol: string): void => {
      for (const order of orders) if (order.symbol === symbol) end(order, 'canceled');
    },

    /** Accepts the next order or replacement, then rejects it at the next market check. */
    rejectNext: (): void => {
      isToReject = () => true;
    },

    /** The same for the next one that closes shares. */
    rejectNextExit: (): void => {
      isToReject = ({ symbol, side }) =>
        side === 'sell' ? portfolio.quantityOf(symbol) > 0 : portfolio.quantityOf(symbol) < 0;
    },

    /** Rejects the stop-loss of the next bracket whose entry fills, and nothing else of it. */
    rejectNextStop: (): void => {
      isNextStopRejected = true;
    },

    /** Maximum number of shares of an order that trade per market check. */
    setLiquidity: (shares: number) => void (liquidity = shares),

    /**
     * Changes and cancellations are confirmed after this time, at the next market check by default.
     */
    delayConfirmations: (delayMs: number) => void (confirmationDelayMs = delayMs),

    /** A replacement is a new order, which takes the old one's place as soon as it is confirmed. */
    replace: (id: string, body: unknown): Order => {
      const order = findOpen(id);
      if (unreplaceableStatuses.includes(order.status)) {
        throw unprocessable(`cannot replace order in ${order.status} status`);
      }
      if (isFractional(order)) throw unprocessable('cannot replace a fractional order');
      const terms = readReplacement(order, order.filled, body);
      checkClientOrderId(terms.clientOrderId);
      const successor: Order = {
        ...createOrder(terms, now(), order.parent),
        ...confirmation(),
        orderClass: order.orderClass,
        status: 'pending_new',
        replaces: order.id,
      };
      replacements.set(successor, { replaced: order, status: order.status });
      Object.assign(order, {
        status: 'pending_replace',
        ...confirmation(),
        replacedBy: successor.id,
      });
      return accept(successor);
    },

    /** Checks the market once and matches every open order. */
    look: (): void => {
      for (const order of [...orders]) work(order);
    },
  };
}

export type TradingDesk = ReturnType<typeof createTradingDesk>;
