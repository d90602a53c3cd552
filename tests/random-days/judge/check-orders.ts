import { etDateOf } from '../../../app/shared/market-time';
import { isBeforeEarlyClose, setTimeOf, timeOf } from '../day/times';
import { holds } from '../strategies/conditions';
import { isFollowing } from '../strategies';
import { VISIT } from '../strategies/write-code';
import type { PlacedOrder } from '../brokers/broker';
import type { Check, Evidence } from '.';
import { MAX_EDIT_NEWS_MS } from './check-duties';
import { listHoldings, listPrices, MAX_AGE_MS, mayHaveHeld } from './moments';
import { areAt, describePrices, isAt } from './prices';
import { ACCOUNT_CHANGE_MS, clientStrategyOf, isByHand, isChange } from './references';
import type { StrategyOrder } from './strategy-orders';

/** A strategy waits a minute after each order in the same symbol. One may take a while to the broker. */
const MIN_PAUSE_MS = 45_000;
/** From the server's decision until the order is at the broker: a busy one may answer late. */
const MAX_SEND_MS = 20_000;
const DAY_MS = 86_400_000;
/** From the match until the order is at the broker, unless a person approves it first. */
const MAX_WAY_MS = 60_000;

/** Every order of a strategy has a reason in its plan, has what it needs, and exists once. */
export const checkOrders: Check = (evidence) => {
  const { orders, sent, computer } = evidence;
  const strangers = orders
    .filter(({ orderRef }) => !isByHand(orderRef) && !clientStrategyOf(orderRef))
    .map(({ orderRef, symbol }) => `Nobody asked for the order ${orderRef} in ${symbol}.`);
  return [
    ...strangers,
    ...sent.flatMap((order) => {
      const { strategyId, orderRef, matchedAt } = order;
      const since = matchedAt - MAX_EDIT_NEWS_MS;
      // What matches at once after an edit has the time of its older prices.
      const versions = computer.strategies.list(strategyId, since, matchedAt + MAX_AGE_MS);
      const [fewest = []] = versions
        .map((version) => findFaults(evidence, { ...order, strategy: version.plan }))
        .toSorted((first, next) => first.length - next.length);
      return [...fewest, ...checkConsent(evidence, order)].map((fault) => `${orderRef} ${fault}.`);
    }),
  ];
};

function findFaults(evidence: Evidence, order: StrategyOrder): string[] {
  const { matchedAt, isEntry, group, sent } = order;
  const accounts = evidence.computer.activeAccounts.list(matchedAt - ACCOUNT_CHANGE_MS, matchedAt);
  const count = group.filter((one) => one.side === sent.side && !isChange(one)).length;
  const complaints = {
    [`was for ${order.symbol}`]: !mayTrade(evidence, order),
    'was meant for another account': !accounts.includes(evidence.plan.account),
    [`was sent ${count} times`]: count > 1,
    'came too soon after another order': evidence.sent.some((other) => isTooSoon(order, other)),
    'had no reason': !(isEntry ? mayEnter(evidence, order) : mayExit(evidence, order)),
  };
  return [
    ...Object.entries(complaints).flatMap(([complaint, isTrue]) => (isTrue ? [complaint] : [])),
    ...(isEntry ? checkTerms(evidence, order) : []),
  ];
}

/**
 * Where a strategy trades. What it has entered, it may close wherever the user is. While others hold shares
 * there, it can't tell whether its order has filled.
 */
const mayTrade = (
  { computer, orders }: Evidence,
  { strategy, strategyId, symbol, sent, matchedAt, isEntry }: StrategyOrder,
) =>
  isFollowing(strategy)
    ? computer.person.listSelections(matchedAt, sent.placedAt).flat().includes(symbol) ||
      (!isEntry &&
        orders.some(
          (one) =>
            clientStrategyOf(one.orderRef) === strategyId &&
            one.symbol === symbol &&
            one.placedAt < matchedAt,
        ))
    : symbol === strategy.symbol;

/** It waits from the match on, or from the approval: at a slow broker, an order may arrive long after. */
const isTooSoon = (order: StrategyOrder, other: StrategyOrder) =>
  other.orderRef !== order.orderRef &&
  !other.isRefused &&
  other.strategyId === order.strategyId &&
  other.symbol === order.symbol &&
  other.sent.placedAt <= order.sent.placedAt &&
  order.sent.placedAt - (other.strategy.mode === 'live' ? other.matchedAt : other.sent.placedAt) <
    MIN_PAUSE_MS;

const hasResized = ({ computer }: Evidence, { id, quantity }: PlacedOrder) =>
  computer.person.edits.some((edit) => edit.orderId === id && edit.quantity === quantity);

/** A strategy that asks first has the user's approval, and others act at once. None acts once stopped. */
function checkConsent(
  evidence: Evidence,
  { orderRef, strategyId, matchedAt, isEntry, sent }: StrategyOrder,
): string[] {
  const { clock, computer } = evidence;
  if (etDateOf(matchedAt) !== etDateOf(sent.placedAt)) return ['was sent on another day'];
  // The server knows at once.
  const versions = computer.strategies.list(strategyId, sent.placedAt - MAX_SEND_MS, sent.placedAt);
  const approval = computer.person.approvals.findLast(
    ({ at, record }) => record.payload.orderRef === orderRef && at <= sent.placedAt,
  );
  // An exit for which a strategy has asked outlasts its pause.
  const mayAct = approval && !isEntry ? ['active', 'paused'] : ['active'];
  if (!versions.some(({ status }) => mayAct.includes(status)))
    return [`was sent while its strategy was ${versions[0]!.status}`];
  if (versions.some(({ plan }) => plan.mode === 'live')) {
    const isLate = clock.countAwakeMs(matchedAt, sent.placedAt) > MAX_WAY_MS;
    return isEntry && isLate ? ['was sent long after its match'] : [];
  }
  if (!approval) return ['was sent without an approval'];
  const { quantity } = approval.record.payload;
  return isEntry && sent.quantity !== quantity && !hasResized(evidence, sent)
    ? [`is for ${sent.quantity} shares, but ${quantity} were approved`]
    : [];
}

function mayEnter(evidence: Evidence, order: StrategyOrder): boolean {
  const { strategy, matchedAt } = order;
  if (strategy.kind === 'rules') {
    return strategy.entry !== null && mayHaveHeld(evidence, order, holds(strategy.entry.when));
  }
  if (strategy.kind === 'turns') return true;
  // It sells a minute later. The same time may come again on the next day.
  const lateMs = matchedAt + 60_000 - timeOf(evidence.plan, strategy.minute * 60);
  const isTime = lateMs > -60_000 && (lateMs + 60_000) % DAY_MS < 120_000;
  return strategy.entersBefore && (isTime || isBeforeEarlyClose(matchedAt));
}

function mayExit(evidence: Evidence, order: StrategyOrder): boolean {
  const { strategy, matchedAt, sent } = order;
  const most = Math.max(0, ...listHoldings(evidence, order).map((held) => Math.abs(held.quantity)));
  // It was to close what there was then.
  if (most < 1) return false;
  if (strategy.kind === 'turns') return true;
  if (strategy.kind === 'flat')
    return matchedAt >= setTimeOf(evidence.plan, strategy.minute) || isBeforeEarlyClose(matchedAt);
  return strategy.exits.some(
    ({ when, part }) =>
      mayHaveHeld(evidence, order, holds(when)) &&
      (part === 'all' || sent.quantity <= Math.ceil(most / 2)),
  );
}

/** The quantity of an entry, and the prices of its bracket. */
function checkTerms(evidence: Evidence, order: StrategyOrder): string[] {
  const { strategy, matchedAt, sent, group } = order;
  const { symbol } = sent;
  const terms = strategy.kind === 'rules' ? strategy.entry : VISIT;
  if (!terms) return [];
  const { size, stopPercent, targetPercent, limitPercent } = terms;
  const sign = evidence.plan.direction === 'long' ? 1 : -1;
  const matched = listPrices(evidence, symbol, matchedAt);
  const isSized =
    hasResized(evidence, sent) ||
    ('shares' in size
      ? sent.quantity === size.shares
      : matched.some((price) => sent.quantity === Math.floor(size.cash / price)));
  const faults = isSized ? [] : [`is for ${sent.quantity} shares, not ${JSON.stringify(size)}`];

  const exits = group.filter((one) => one.side !== sent.side && !isChange(one));
  // An entry may be cancelled, or its connection lost, before all of its exits are sent.
  const isWhole = exits.length === (targetPercent === null ? 1 : 2);
  if (!isWhole && !sent.isOpen && sent.filled === 0) return faults;
  // An order at market counts from the newest price: the server's, or else its window's.
  const filledAt = evidence.fills.filter(({ orderRef }) => orderRef === sent.orderRef);
  const newest = [
    ...listPrices(evidence, symbol, sent.placedAt, evidence.startTime),
    ...filledAt.slice(0, 1).map(({ price }) => price),
  ];
  // While no prices come, that of the match may be the newest that an app knows since its start.
  const hasNews =
    evidence.market.isTrading(symbol, sent.placedAt) &&
    !evidence.market.findFeedFault(sent.placedAt);
  const atMarket = strategy.mode === 'live' || !hasNews ? [...matched, ...newest] : newest;
  const bases =
    limitPercent === null
      ? atMarket
      : matched.map((price) => price * (1 - (sign * limitPercent) / 100));
  const isBracketed = bases.some((price) => {
    const limitPrice = limitPercent === null ? null : price;
    if (!isAt(sent, { stopPrice: null, limitPrice }, evidence.computer.person)) return false;
    const stop = price * (1 - (sign * stopPercent) / 100);
    const target = targetPercent === null ? null : price * (1 + (sign * targetPercent) / 100);
    return areAt(exits, { stop, target }, evidence.computer.person);
  });
  if (!isBracketed) faults.push(`is at ${[sent, ...exits].map(describePrices).join(', ')}`);
  return faults;
}
