import { etTimeOf, formatEtTimestamp } from '../../../app/shared/market-time';
import { SYMBOLS } from '../day/symbols';
import { setTimeOf } from '../day/times';
import { isFollowing, sidesOf, type PlanOf } from '../strategies';
import { holds, type Condition } from '../strategies/conditions';
import type { Computer } from '../day/computer';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import {
  countClosed,
  countHeld,
  countRemoved,
  findOpening,
  hasHeldSince,
  hasJustChanged,
  listOwn,
  mayHaveHeld,
} from './moments';
import { ownPriceOf } from './prices';
import { NEWS_MS } from './references';

const MINUTE_MS = 60_000;
/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * MINUTE_MS;

/** Until windows know of an edit. */
export const MAX_EDIT_NEWS_MS = 75_000;

type Look = Computer['looks'][number];

/** What a strategy surely was to do. */
interface Duty {
  id: string;
  symbol: string;
  action: 'enter' | 'close' | 'wait no longer for';
  since: number;
  /** By then it has to be done. */
  until: number;
  /** What the windows showed then. */
  look: Look;
}

/**
 * A strategy does what it is to do, or a window shows why not. It closes shares in time whenever it can,
 * whatever screen is open; the rest has been done when the day ends.
 */
export const checkDuties: Check = (evidence) => {
  const { looks, strategies } = evidence.computer;
  const last = looks.at(-1)!;
  const duties = strategies.ids.flatMap((id) => [
    ...listTimedExits(evidence, id),
    ...looks.flatMap((look) => listDueRules(evidence, id, look, look === last)),
  ]);
  return duties
    .filter((duty) => !isDone(evidence, duty))
    .map(
      ({ id, action, symbol, since }) =>
        `${id} was to ${action} ${symbol} at ${etTimeOf(since)}. It didn't, and nobody is told.`,
    );
};

function isDone(evidence: Evidence, duty: Duty): boolean {
  const { id, symbol, action, since, until } = duty;
  const own = evidence.sent.filter((one) => one.strategyId === id && one.symbol === symbol);
  if (action === 'close')
    return (
      own.some(({ isEntry, matchedAt }) => !isEntry && matchedAt >= since && matchedAt < until) ||
      isClosing(evidence, duty) ||
      isTold(evidence, duty)
    );
  const isEntryOpen = own.some(
    ({ isEntry, group, sent }) =>
      isEntry && group.some(({ side, isOpen }) => isOpen && side === sent.side),
  );
  return action === 'enter' ? isEntryOpen || isTold(evidence, duty) : !isEntryOpen;
}

/**
 * Whether orders at market were to close all whole shares that others haven't closed. They may wait for the
 * open, or have come too late to fill before the close.
 */
function isClosing(evidence: Evidence, { symbol, since, until }: Duty): boolean {
  const { orders, plan } = evidence;
  const shares = orders
    .filter((order) => order.symbol === symbol && order.side === sidesOf[plan.direction][1])
    .filter((order) => ownPriceOf(order) === null && !order.isRefused)
    .filter(({ isOpen, placedAt }) => isOpen || (placedAt >= since && placedAt < until))
    .reduce((sum, { quantity, filled }) => sum + quantity - filled, 0);
  const closed = countClosed(evidence, symbol, { from: since, to: until });
  return shares > 0 && countHeld(evidence, symbol, since) - closed - shares < 1;
}

/** Whether a window shows an order that nobody has sent, or why the strategy waits or came late. */
function isTold({ computer, plan }: Evidence, { id, symbol, action, look }: Duty): boolean {
  const isClosing = action === 'close';
  const cards = look.windows.flatMap(({ approvals, failures, records }) => [
    ...approvals,
    // What the user has approved, and could still close shares, is asked for again.
    ...failures.filter((one) => !(isClosing && one.isApproved && one.outcome === 'notSent')),
    ...records.filter((one) => !isClosing && ['rejected', 'expired', 'error'].includes(one.status)),
  ]);
  const runs = look.windows.flatMap((window) => window.runs);
  return (
    runs.some(
      ({ strategy, waitsFor, passedTimes, report }) =>
        strategy.id === id &&
        // Without a broker, a strategy still says what it would do.
        (plan.account === 'none' ? report?.result.matched : (waitsFor ?? passedTimes[0])),
    ) ||
    [...cards, ...computer.person.rejected].some(
      (record) =>
        record.strategyId === id &&
        record.symbol === symbol &&
        (record.payload.intent === 'exit') === isClosing,
    )
  );
}

/** Whether the strategies had all that they need since that time. */
function couldWork({ computer, clock, market, plan }: Evidence, since: number, until: number) {
  const accounts = computer.activeAccounts.list(since, until);
  return (
    computer.wasOpen(since, until) &&
    clock.countAwakeMs(since, until) === until - since &&
    // A broker that fails or answers late may hold them up.
    accounts.every((account) => account === plan.account && account === 'simulation') &&
    market.feedFaults.every(({ from, to }) => to <= since || from >= until)
  );
}

/** What a strategy's rules have asked for since a while before the look. */
function listDueRules(evidence: Evidence, id: string, look: Look, isLast: boolean): Duty[] {
  const { strategies, person } = evidence.computer;
  const { at } = look;
  const since = at - PERIOD_MS;
  if (!isLast && !couldWork(evidence, since - PERIOD_MS, at)) return [];
  const [latest, earlier] = strategies.list(id, since - PERIOD_MS, at);
  const { plan, status } = latest!;
  if (status !== 'active' || plan.kind !== 'rules' || earlier) return [];
  const selections = person.listSelections(since, at);
  const isSelected = (symbol: string) =>
    selections.some((list) => list.every((one) => one === symbol));
  // What it has entered and still holds, it watches wherever the user is.
  const holdsOwn = (symbol: string) => {
    const openedAt = findOpening(evidence, symbol, since);
    const fills = evidence.fills.filter(({ time }) => time >= openedAt);
    const own = listOwn({ ...evidence, fills }, { strategyId: id, symbol });
    return findHolding(symbol, since, { fills: own, entered: [] }) !== undefined;
  };
  const symbols = isFollowing(plan)
    ? SYMBOLS.filter((symbol) => isSelected(symbol) || holdsOwn(symbol))
    : [plan.symbol];
  return symbols.flatMap((symbol) => {
    const entry = isLast && (!isFollowing(plan) || isSelected(symbol)) ? plan.entry : null;
    const action = findDueRule(evidence, { ...plan, symbol, entry }, { id, since, at });
    return action ? [{ id, symbol, action, since, until: at, look }] : [];
  });
}

/** What was to be closed at a certain time, awake or not, and is still held. */
function listTimedExits(evidence: Evidence, id: string): Duty[] {
  const { looks } = evidence.computer;
  const { now } = evidence.clock;
  const { plan, status } = evidence.computer.strategies.list(id, now, now)[0]!;
  if (status !== 'active' || plan.kind === 'rules') return [];
  const { symbol } = plan;
  const setTime = plan.kind === 'flat' ? setTimeOf(evidence.plan, plan.minute) : 0;
  const exits =
    plan.kind === 'flat'
      ? [{ since: setTime, until: undefined, shares: countSeen(evidence, symbol, setTime) }]
      : listTurns(evidence, id, plan);
  return exits.flatMap(({ since, until = Infinity, shares }): Duty[] => {
    if (!couldAct(evidence, id, symbol, since)) return [];
    const soon = looks.find(({ at }) => at >= since + PERIOD_MS)!;
    const look = couldWork(evidence, since - PERIOD_MS, soon.at) ? soon : looks.at(-1)!;
    if (plan.kind === 'flat' && !isOver(evidence, since, look.at)) return [];
    const to = Math.min(until, look.at);
    const closed = countClosed(evidence, symbol, { from: since, to });
    const isHeld = shares - closed - countRemoved(evidence, symbol, { from: since, to }) >= 1;
    return isHeld ? [{ id, symbol, action: 'close', since, until: to, look }] : [];
  });
}

/** As clocks show it: when they are set back, what was missed comes again an hour later. */
function isOver({ startTime }: Evidence, setTime: number, now: number): boolean {
  const [start, set, end] = [startTime, setTime, now].map((time) => formatEtTimestamp(time)!);
  return start! < set! && set! < end!;
}

/**
 * Returns the shares that are held at a set time. None if no window has read the account since the position
 * began: the next one can't tell whether that was before the set time.
 */
function countSeen(evidence: Evidence, symbol: string, setTime: number): number {
  const openedAt = findOpening(evidence, symbol, setTime);
  const isSeen = evidence.computer.looks.some(
    ({ at, windows }) =>
      at >= openedAt + NEWS_MS &&
      at <= setTime &&
      windows.some(({ runs }) => runs.some(({ context }) => context.accountStatus === 'loaded')),
  );
  return isSeen ? countHeld(evidence, symbol, setTime) : 0;
}

/** A strategy that takes turns closes each entry on the next bar, unless others have done so before. */
const listTurns = (evidence: Evidence, id: string, { barMinutes }: PlanOf<'turns'>) =>
  evidence.sent
    .filter(({ strategyId, isEntry }) => strategyId === id && isEntry)
    // Its code doesn't know of an entry that is approved late.
    .filter(({ strategy }) => strategy.mode === 'live')
    // A split takes from its state what it has bought.
    .filter(({ matchedAt }) => evidence.market.splits.every(({ at }) => at < matchedAt))
    .map(({ matchedAt, sent: { id: orderId, symbol } }, index, entries) => {
      const barMs = barMinutes * MINUTE_MS;
      const since = (Math.floor(matchedAt / barMs) + 1) * barMs;
      // What is bought before the market opens comes later, and its code doesn't know of that.
      const filled = evidence.fills
        .filter((fill) => fill.orderId === orderId && fill.time <= since)
        .reduce((sum, { quantity }) => sum + quantity, 0);
      // Its code may have counted shares that others had just closed.
      const closed = countClosed(evidence, symbol, { from: matchedAt - NEWS_MS, to: since });
      // No bar begins without a trade. Where others have sold more short, nothing is left to close.
      const shares = evidence.market.isTrading(symbol, since)
        ? Math.min(filled - closed, countHeld(evidence, symbol, since))
        : 0;
      return { since, until: entries[index + 1]?.matchedAt, shares };
    });

/** Whether the strategy ran at that time or soon after it, and knew what was held. */
function couldAct(evidence: Evidence, id: string, symbol: string, since: number): boolean {
  const { computer, clock } = evidence;
  const around = [since - MAX_EDIT_NEWS_MS, since + NEWS_MS] as const;
  return (
    // Another account may have been active at the time.
    computer.listChosen().length === 1 &&
    clock.countAwakeMs(since, clock.now) > PERIOD_MS &&
    computer.strategies.list(id, ...around).every(({ status }) => status === 'active') &&
    !hasJustChanged(evidence, symbol, since)
  );
}

function findDueRule(
  evidence: Evidence,
  { symbol, entry, exits }: PlanOf<'rules'>,
  { id, since, at }: Pick<Duty, 'id' | 'since'> & { at: number },
): Duty['action'] | null {
  const { fills, market, plan } = evidence;
  if (fills.some(({ symbol: name, time }) => name === symbol && time >= since && time <= at))
    return null;
  const held = countHeld(evidence, symbol, since);
  const hasBeen = (isTrue: boolean, condition: Condition) =>
    hasHeldSince(
      evidence,
      symbol,
      { since, until: at },
      (moment) => holds(condition)(moment) === isTrue,
    );

  const dueExit = held >= 1 && exits.find(({ when }) => hasBeen(true, when));
  if (dueExit)
    return dueExit.part === 'half' && hasClosedPart(evidence, { id, symbol, at }) ? null : 'close';
  if (!entry) return null;
  const mayExit = exits.some(({ when }) =>
    mayHaveHeld(evidence, { strategyId: id, symbol, matchedAt: at }, holds(when)),
  );
  // Its code asks for an exit first.
  if (held > 0 && mayExit) return null;
  if (hasBeen(false, entry.when)) return 'wait no longer for';
  const price = market.latestPrice(symbol, since);
  const size = 'shares' in entry.size ? entry.size.shares : Math.floor(entry.size.cash / price);
  // With a part of a share, its code would go on to ask for an exit.
  const mayEnter = held === 0 || (plan.direction === 'long' && (held < 0 || held >= 1));
  const isWanted =
    size > 0 && mayEnter && held < size * (entry.steps - 0.5) - 1 && hasBeen(true, entry.when);
  return isWanted ? 'enter' : null;
}

/** A half is closed once, and the code notes that it has asked. That isn't logged if others have closed these shares. */
function hasClosedPart(
  evidence: Evidence,
  { id, symbol, at }: Pick<Duty, 'id' | 'symbol'> & { at: number },
): boolean {
  const openedAt = findOpening(evidence, symbol, at, (time) =>
    evidence.market.isTrading(symbol, time),
  );
  return (
    countClosed(evidence, symbol, { from: openedAt }) > 0 ||
    evidence.computer
      .readExecutionLog()
      .some(
        ({ strategyId, payload, createdAt }) =>
          strategyId === id && payload?.intent === 'exit' && Date.parse(createdAt!) >= openedAt,
      )
  );
}
