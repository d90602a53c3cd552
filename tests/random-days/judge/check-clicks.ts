import { isRegularSession } from '../../../app/shared/trading-calendar';
import type { PlacedOrder } from '../brokers/broker';
import type { Click } from '../people/person';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import { couldReach, goBack, hasJustChanged } from './moments';
import { areAt, describePrices, isAt, movesStop, roomOf, type Prices } from './prices';
import {
  findClick,
  groupOrders,
  isByHand,
  isChange,
  isFromSite,
  MAX_ANSWER_MS,
  NEWS_MS,
} from './references';

/** What it has traded, and still can. */
const sizeOf = ({ isOpen, quantity, filled }: PlacedOrder) => (isOpen ? quantity : filled);

/**
 * Each order from the ticket was clicked once, for that symbol, side and quantity, and each click has
 * led to an order or a text.
 */
export const checkClicks: Check = (evidence) => {
  const { orders, computer, clock } = evidence;
  const { person } = computer;
  const used = new Set<Click>();
  const faults: string[] = [];
  const byHand = orders.filter(({ orderRef }) => isByHand(orderRef) && !isFromSite(orderRef));
  for (const [orderRef, group] of groupOrders(byHand)) {
    const { symbol, placedAt } = group[0];
    const click = findClick(person, { orderRef, symbol, placedAt });
    const sent = group.filter(({ side, entryId }) => side === click?.side && entryId === null);
    if (!click || used.has(click) || sent.length === 0) {
      const terms = group.map(({ side, quantity }) => `${side} ${quantity} ${symbol}`).join();
      faults.push(`Nobody clicked for ${orderRef}, which is to ${terms}.`);
      continue;
    }
    used.add(click);
    if (!isFor(click, evidence))
      faults.push(`${orderRef} was meant for ${JSON.stringify(click.account)}.`);
    // After a refusal, the person may send the order of a signal again.
    const standing = sent.filter((order) => !isChange(order) && sizeOf(order) > 0);
    if (standing.length > 1) faults.push(`${orderRef} was sent ${standing.length} times.`);
    if (group.length > sent.length && closesShares(evidence, click))
      faults.push(`${orderRef} closes a position, but has exits for a new one.`);
    const edits = person.edits.filter((one) => one.symbol === symbol && one.side === click.side);
    const largest = Math.max(click.quantity, ...edits.map((edit) => edit.quantity));
    const size = sent.reduce((sum, order) => sum + sizeOf(order), 0);
    if (size > largest)
      faults.push(`${orderRef} is for ${size} ${symbol}, but the ticket said ${largest}.`);
    const [first] = standing;
    const isRight = (prices: Prices) => first && isAt(first, prices, computer);
    if (first && !click.isSignalExit && !listPrices(click).some(isRight))
      faults.push(
        `${orderRef} is at ${describePrices(first)}, but the ticket said ${click.price}.`,
      );
    const hint = findFalseHint(evidence, click, first?.quantity === click.quantity);
    if (hint) faults.push(`Before ${orderRef}, the ticket said what wasn't true: "${hint}"`);
    const exits = group.filter((order) => order.entryId !== null && !isChange(order));
    const { stopLossPrice: stop, takeProfitPrice: target } = click;
    // An entry may be withdrawn before all its exits are sent.
    if (first && exits.length > 0 && !areAt(exits, { stop, target }, computer))
      faults.push(`${orderRef} has its exits at ${exits.map(describePrices).join(' and ')}.`);
  }
  for (const click of person.clicks) {
    // After a refusal, another order may have been sent for the same signal.
    const isUsed = [...used].some(
      (one) => one === click || one.orderRef === (click.orderRef ?? ''),
    );
    const hasMoved = orders.some((order) => movesStop(click, order));
    if (isUsed || hasMoved || !isFor(click, evidence)) continue;
    const { side, quantity, symbol, at } = click;
    const what = `A click to ${side} ${quantity} ${symbol}`;
    const answer = person.warnings.find(
      (one) => one.at >= at && one.at < at + MAX_ANSWER_MS && ['', symbol].includes(one.symbol),
    );
    const isBlocked = answer?.text.includes('insufficient qty');
    if (isBlocked && mayClose(evidence, click))
      faults.push(`${what} was refused for other orders, which should have given way.`);
    // The window or the server may have ended before the order was sent.
    const isInterrupted =
      computer.breaks.some((time) => Math.abs(time - at) < MAX_ANSWER_MS) ||
      clock.countAwakeMs(at, at + MAX_ANSWER_MS) < MAX_ANSWER_MS;
    if (!answer && !isInterrupted) faults.push(`${what} led to no order, and nobody is told.`);
  }
  return faults;
};

/** Returns what the ticket said wrongly about an order, though nothing had changed for a while. */
function findFalseHint(evidence: Evidence, { at, symbol, hints }: Click, isWhole: boolean) {
  const { quantity = 0 } = findHolding(symbol, at, evidence) ?? {};
  const since = goBack(evidence, at, NEWS_MS);
  const isRecent = (time = -Infinity) => time < at && time > since;
  const haveOrdersChanged = evidence.orders.some(
    (one) => one.symbol === symbol && (isRecent(one.placedAt) || isRecent(one.endedAt)),
  );
  // The day's orders end then.
  const hasJustClosed = isRegularSession(since) && !isRegularSession(at);
  if (haveOrdersChanged || hasJustClosed || hasJustChanged(evidence, symbol, at)) return undefined;
  const held = ` position of ${Math.abs(Math.trunc(quantity))} `;
  return hints.find((hint) =>
    / refuses a market order | takes no second order /.test(hint)
      ? isWhole
      : hint.includes(' position of ') && !hint.includes(held),
  );
}

/** A stop that closes a position has to fill also when the price runs past the trigger. */
function listPrices({ orderType, price, isPriceLocked, side }: Click): Prices[] {
  if (orderType === 'stop') {
    const room = side === 'buy' ? roomOf(price) : -roomOf(price);
    return [price, price + room].map((limitPrice) => ({ stopPrice: price, limitPrice }));
  }
  const hasLimit = orderType === 'limit' || isPriceLocked;
  return [{ stopPrice: null, limitPrice: hasLimit ? price : null }];
}

/** Whether the ticket named the account. One whose positions it didn't know yet has no key. */
const isFor = ({ account: named, at }: Click, { account, plan, computer }: Evidence) =>
  named.broker === account.broker &&
  named.tradingMode === account.tradingMode &&
  (named.accountKey === null
    ? computer.activeAccounts.list(at, at).includes(plan.account)
    : named.accountKey === account.accountKey);

/** Whether the ticket knew that the order closes shares. A strategy's signal decides about its exits. */
const closesShares = (evidence: Evidence, { orderRef, symbol, side, at }: Click) =>
  orderRef === null &&
  // After a sleep or an outage, the window may not know the position yet.
  evidence.clock.countAwakeMs(at - NEWS_MS, at) === NEWS_MS &&
  couldReach(evidence, at - NEWS_MS, at) &&
  [at - NEWS_MS, at].every((time) => {
    const { quantity } = findHolding(symbol, time, evidence) ?? { quantity: 0 };
    // The ticket can't close a part of a share.
    return side === 'buy' ? quantity <= -1 : quantity >= 1;
  });

/** Whether it was to close at once no more than was held. What waits for the open displaces no stop-loss. */
const mayClose = (evidence: Evidence, click: Click) =>
  isRegularSession(click.at) &&
  click.orderType === 'market' &&
  !click.isPriceLocked &&
  closesShares(evidence, click) &&
  click.quantity <= Math.abs(findHolding(click.symbol, click.at, evidence)!.quantity);
