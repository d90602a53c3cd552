import type { StrategyExecutionRecord } from '../../../app/shared/strategy-executions';
import type { PlacedOrder } from '../brokers/broker';
import { PAIR, SYMBOLS } from '../day/symbols';
import type { Check, Evidence } from '.';
import type { Bared, Edit } from '../people/person';
import { findHolding, mergeByTime, type EnteredPosition, type Fill } from './ledger';
import { goBack } from './moments';
import { isBeyond, ownPriceOf } from './prices';
import { findClick, groupOrders, isByHand, isExit, isFromSite, rootOf } from './references';

/** The server looks every 5 seconds, waits for another look, and then for the broker. */
const FIT_MS = 20_000;

/** Exits close positions, all of them protect what is held, and none can open one. */
export const checkExits: Check = (evidence) => {
  const { plan, ledger, orders, fills, entered, computer, trades } = evidence;
  const { clicks, edits, cancels, bared } = computer.person;
  const faults: string[] = [];
  for (const { order, quantity } of trades.leftoverExits!) {
    const open = orders.find(({ id, isOpen }) => isOpen && id === String(order.orderId));
    if (!open || open.quantity - open.filled <= quantity)
      faults.push(`Exit ${order.orderId} is said to be too large, which isn't true.`);
  }
  for (const symbol of [...SYMBOLS, PAIR]) {
    const isHere = (one: { symbol: string }) => one.symbol === symbol;
    const own = fills.filter(isHere);
    const events = mergeByTime(own, [...entered, ...bared].filter(isHere));
    const { opened, guarded, hidden } = followExits(events, evidence);
    // An order by hand may stand beside the exits of the same shares, and shares may come without an order.
    // The server reduces those that no longer fit, a moment after one has filled.
    const isTraded =
      [...entered, ...clicks, ...edits, ...cancels].some(isHere) ||
      own.some((fill) => isFromSite(fill.orderRef));
    for (const { time, side, quantity, orderRef } of opened) {
      const isEntry = (fill: Fill) =>
        fill.side !== side && rootOf(fill.orderRef) === rootOf(orderRef);
      const isTooSoon = own.some(
        (fill) =>
          (isByHand(fill.orderRef) || isEntry(fill)) &&
          fill.time <= time &&
          evidence.clock.countAwakeMs(fill.time, time) < FIT_MS,
      );
      const since = goBack(evidence, time, FIT_MS);
      const isUnseen =
        !computer.wasOpen(since, time) ||
        computer.activeAccounts.list(since, time).some((one) => one !== plan.account);
      if (!isTraded || !(isTooSoon || isUnseen))
        faults.push(`An exit opened a position: ${side} ${quantity} ${symbol} (${orderRef}).`);
    }

    const held = ledger.holdings.get(symbol)?.quantity ?? 0;
    const { all, stops, sureStops } = countOpenExits(evidence, symbol, held < 0 ? 'buy' : 'sell');
    // Strategies and people may hold it in both directions, of which the account shows the difference.
    const owned = Math.abs(held) + hidden;
    if (all > owned) faults.push(`Open exits would trade ${all} ${symbol}, but ${held} are held.`);
    for (const { id, quantity, filled } of orders.filter(isHere))
      if (quantity - filled > owned && isOutlived(evidence, id))
        faults.push(`The stop-loss ${id} is for ${quantity} ${symbol}, but ${held} are held.`);
    // Those of an entry that goes on filling wait for that.
    const named = trades
      .missingExits!.filter((exit) => exit.symbol === symbol && exit.role === 'stop-loss')
      .filter(({ cause, action }) => cause !== 'entry' && (action === 'BUY') === held < 0)
      .reduce((sum, exit) => sum + exit.quantity, 0);
    if (named > Math.max(0, owned - sureStops))
      faults.push(
        `${named} ${symbol} are said to lack a stop-loss, but ${sureStops} of ${held} have one.`,
      );
    const bare = guarded - stops - countTold(evidence, symbol);
    // No broker takes a stop-loss for a part of a share.
    if (bare >= 1)
      faults.push(`Of ${held} ${symbol}, ${bare} have lost their stop-loss, and nobody is told.`);
  }
  return faults;
};

/** Whether a person's own stop-loss is open, and was for no more than was held, when sent and when last changed. */
function isOutlived(evidence: Evidence, id: string): boolean {
  const { person } = evidence.computer;
  const order = evidence.orders.find((one) => one.id === id)!;
  const click = findClick(person, order);
  // What has exits of its own opens a position.
  const isEntry = evidence.orders.some(({ entryId }) => entryId === id);
  if (!order.isOpen || isEntry || click?.orderType !== 'stop') return false;
  // Alpaca gives a changed order a new id.
  const group = groupOrders(evidence.orders).get(rootOf(order.orderRef))!;
  const isOfGroup = ({ orderId }: Edit) => group.some((one) => one.id === orderId);
  return [click, person.edits.findLast(isOfGroup) ?? click].every(({ at, side, quantity }) => {
    const held = findHolding(order.symbol, at, evidence)?.quantity ?? 0;
    return side === order.side && quantity <= (side === 'sell' ? held : -held);
  });
}

/**
 * Goes through a symbol's fills. Returns those by which an exit has opened a position, how many shares of the
 * last one were to have a stop-loss, and how many are hidden by others in the other direction.
 */
function followExits(events: readonly (Fill | EnteredPosition | Bared)[], evidence: Evidence) {
  const { market, orders, computer } = evidence;
  const { person } = computer;
  const opened: Fill[] = [];
  let held = 0;
  /** Those bought with a stop-loss since the person last took one away, or a split has changed them. */
  let guarded = 0;
  /** Shares that are held beside as many in the other direction. */
  let hidden = 0;
  /** Other entries close such a position. */
  const opensBeside = (reference: string) =>
    reference.startsWith('PYSTRAT-') ||
    orders.some((one) => one.entryId !== null && rootOf(one.orderRef) === reference);
  const isBared = (reference: string) =>
    person.bared.some(({ orderRef }) => rootOf(orderRef) === reference);
  for (const event of events) {
    if (!('side' in event)) {
      const isByPerson = 'orderRef' in event;
      if (isByPerson || !event.isAdded) guarded = 0;
      if (isByPerson) continue;
      held = event.quantity;
      if (!event.isAdded) hidden = Math.trunc(hidden * (market.splits[0]?.factor ?? 0));
      continue;
    }
    const { side, quantity, orderRef } = event;
    const change = side === 'buy' ? quantity : -quantity;
    const closed = held * change < 0 ? Math.min(Math.abs(held), quantity) : 0;
    held += change;
    guarded = Math.min(Math.max(0, guarded - closed), Math.abs(held));
    if (isExit(evidence, event)) {
      const revealed = Math.min(hidden, quantity - closed);
      hidden -= revealed;
      if (closed + revealed < quantity) opened.push(event);
      continue;
    }
    const reference = rootOf(orderRef);
    if (opensBeside(reference)) hidden += closed;
    const click = findClick(person, event);
    const hasStop = click ? click.stopLossPrice !== null : !isFromSite(orderRef);
    if (hasStop && !isBared(reference)) guarded += quantity - closed;
  }
  return { opened, guarded, hidden };
}

/**
 * Counts the shares that open exits would trade, and those with a stop-loss that can still fill: perhaps, if the
 * product knows an older price, or surely. A take-profit may stand beside a stop-loss for the same shares, so they
 * count once.
 */
function countOpenExits(evidence: Evidence, symbol: string, side: PlacedOrder['side']) {
  const { orders, computer, market, clock } = evidence;
  const { findPrice, maxPriceAgeMs = 0 } = computer.broker;
  const known = findPrice(symbol);
  const prices =
    known !== undefined
      ? [known]
      : market.pricesOf(symbol, { from: clock.now - maxPriceAgeMs, to: clock.now });
  const open = orders.filter(({ isOpen }) => isOpen);
  /** The exits of an entry that still fills are for what it has opened. */
  const countOpened = ({ entryId }: PlacedOrder) =>
    open.find(({ id }) => id === entryId)?.filled ?? Infinity;
  const exits = open
    .filter((order) => order.symbol === symbol && order.side === side)
    // What has exits of its own opens a position. Whoever cancels them makes it an order like any other.
    .filter(({ id }) => !open.some(({ entryId }) => entryId === id));
  const sum = (isCounted: (order: PlacedOrder) => boolean) =>
    exits
      .filter(isCounted)
      .reduce(
        (total, order) => total + Math.min(order.quantity, countOpened(order)) - order.filled,
        0,
      );
  const isStop = ({ stopPrice }: PlacedOrder) => stopPrice !== null;
  const isAtMarket = (order: PlacedOrder) => ownPriceOf(order) === null;
  // A person may reverse a position by an ordinary order.
  const closing = ([isStop, (order: PlacedOrder) => !isStop(order)] as const).map((isOfKind) =>
    sum((order) => (isOfKind(order) || isAtMarket(order)) && isExit(evidence, order)),
  );
  // After the close, an order that closes shares at market waits for the next open.
  const sumStops = (isWorking: (order: PlacedOrder) => boolean) =>
    sum((order) => (isStop(order) && isWorking(order)) || isAtMarket(order));
  return {
    all: Math.max(...closing),
    stops: sumStops((order) => !prices.every(isBeyond(order))),
    sureStops: sumStops((order) => !prices.some(isBeyond(order))),
  };
}

const tellsOfStop = ({ reasons }: StrategyExecutionRecord) =>
  reasons?.some(({ code }) => code === 'STOP_LOSS_MISSING') ?? false;

/** How many shares without a stop-loss a window names. The card of a failed order means all of them. */
function countTold({ computer }: Evidence, symbol: string): number {
  const isHere = (one: { symbol: string }) => one.symbol === symbol;
  const counts = computer.windows.map((window) => {
    if (window.readStrategies().failures.filter(tellsOfStop).some(isHere)) return Infinity;
    return window
      .listMissingExits()
      .filter((exit) => exit.role === 'stop-loss' && isHere(exit))
      .reduce((sum, { quantity }) => sum + quantity, 0);
  });
  return Math.max(...counts);
}
