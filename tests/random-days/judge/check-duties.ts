import { etDateOf, etTimeOf, etToInstant } from '../../../app/shared/market-time';
import { SYMBOLS } from '../day/symbols';
import { timeOf } from '../day/times';
import { isFollowing, sidesOf, type FlatPlan, type RulesPlan } from '../strategies';
import { conditionOf, type Condition } from '../strategies/conditions';
import type { Check, Evidence } from '.';
import { findHolding } from './ledger';
import { countClosed, countHeld, hasHeldSince, mayHaveHeld } from './moments';
import { ownPriceOf } from './prices';
import { NEWS_MS } from './references';
import { listStrategyOrders } from './strategy-orders';

const MINUTE_MS = 60_000;
/** At the day's end, windows have been open for longer, and strategies have run several times. */
const PERIOD_MS = 3 * MINUTE_MS;

/** What a strategy surely was to do. */
interface Duty {
  id: string;
  symbol: string;
  action: 'enter' | 'close' | 'wait no longer for';
  since: number;
}

/** A strategy does what it is to do, or a window shows why not. */
export const checkDuties: Check = (evidence) =>
  evidence.computer.strategies.ids
    .flatMap((id) => listDuties(evidence, id))
    .filter((duty) => !isDone(evidence, duty))
    .map(
      ({ id, action, symbol }) =>
        `${id} was to ${action} ${symbol}. It didn't, and nobody is told.`,
    );

function isDone(evidence: Evidence, duty: Duty): boolean {
  const { id, symbol, action, since } = duty;
  const own = listStrategyOrders(evidence).filter(
    ({ strategyId, sent }) => strategyId === id && sent.symbol === symbol,
  );
  if (action === 'close')
    return (
      own.some(({ isEntry, matchedAt }) => !isEntry && matchedAt >= since) ||
      isClosing(evidence, symbol) ||
      isTold(evidence, duty)
    );
  const isEntryOpen = own.some(
    ({ isEntry, group, sent }) =>
      isEntry && group.some(({ side, isOpen }) => isOpen && side === sent.side),
  );
  return action === 'enter' ? isEntryOpen || isTold(evidence, duty) : !isEntryOpen;
}

/** Whether orders at market, which may wait for it to open, close all whole shares. */
function isClosing({ orders, plan, ledger }: Evidence, symbol: string): boolean {
  const shares = orders
    .filter((order) => order.symbol === symbol && order.side === sidesOf[plan.direction][1])
    .filter((order) => order.isOpen && ownPriceOf(order) === null)
    .reduce((sum, { quantity, filled }) => sum + quantity - filled, 0);
  const { quantity: held } = ledger.holdings.get(symbol) ?? { quantity: 0 };
  return shares > 0 && Math.abs(held) - shares < 1;
}

/** Whether a window shows an order that nobody has sent, or why the strategy waits or came late. */
const isTold = ({ computer }: Evidence, { id, symbol, action }: Duty) =>
  computer.windows.some(
    (window) =>
      window
        .listRuns()
        .some(({ strategy, waitsFor, lateRun }) => strategy.id === id && (waitsFor ?? lateRun)) ||
      [
        ...window.listApprovals(),
        ...window.listFailures(),
        ...window
          .listRecords()
          .filter(({ status }) => ['rejected', 'expired', 'error'].includes(status)),
      ].some(
        (record) =>
          record.strategyId === id &&
          record.symbol === symbol &&
          (record.payload.intent === 'exit') === (action === 'close'),
      ),
  );

function listDuties(evidence: Evidence, id: string): Duty[] {
  const { strategies, person } = evidence.computer;
  const { now } = evidence.clock;
  const [latest, earlier] = strategies.list(id, now - 2 * PERIOD_MS, now);
  const { plan, status } = latest!;
  if (plan.kind === 'flat') return listSetTimes(evidence, id, plan);
  if (earlier || status !== 'active') return [];
  const since = now - PERIOD_MS;
  const selections = person.listSelections(since, now);
  const symbols = isFollowing(plan)
    ? SYMBOLS.filter((symbol) => selections.some((list) => list.every((one) => one === symbol)))
    : [plan.symbol];
  return symbols.flatMap((symbol) => {
    const action = findDueRule(evidence, { ...plan, symbol }, { id, since });
    return action ? [{ id, symbol, action, since }] : [];
  });
}

/** What is to be closed at a set time: of the position that windows knew then, some was never closed. */
function listSetTimes(evidence: Evidence, id: string, { symbol, minute }: FlatPlan): Duty[] {
  const { computer, clock, plan } = evidence;
  const since = timeOf(plan, minute * 60);
  // In the night when clocks are set back, an hour comes twice. The set time is in the first one.
  const isRepeated = etToInstant(etDateOf(since)!, etTimeOf(since)!.slice(0, 5)) !== since;
  const versions = computer.strategies.list(id, since - MINUTE_MS, clock.now);
  const isRunning =
    // Another account may have been active at the time.
    computer.listChosen().length === 1 &&
    clock.now > since + PERIOD_MS &&
    computer.windows.some(({ openedAt }) => openedAt < since - MINUTE_MS) &&
    versions.every(({ status }) => status === 'active');
  const isNews = evidence.fills.some(
    (fill) =>
      fill.symbol === symbol &&
      fill.time <= since &&
      clock.countAwakeMs(fill.time, since) < NEWS_MS,
  );
  const left = countHeld(evidence, symbol, since) - countClosed(evidence, symbol, { from: since });
  return isRunning && !isRepeated && !isNews && left >= 1
    ? [{ id, symbol, action: 'close', since }]
    : [];
}

function findDueRule(
  evidence: Evidence,
  { symbol, entry, exits }: RulesPlan,
  { id, since }: Pick<Duty, 'id' | 'since'>,
): Duty['action'] | null {
  const { fills, market, clock, plan } = evidence;
  if (fills.some((fill) => fill.symbol === symbol && fill.time >= since)) return null;
  const held = countHeld(evidence, symbol, since);
  const hasBeen = (isTrue: boolean, condition: Condition) =>
    hasHeldSince(
      evidence,
      symbol,
      since,
      (moment) => conditionOf(condition).holds(condition, moment) === isTrue,
    );

  const dueExit = held >= 1 && exits.find(({ when }) => hasBeen(true, when));
  if (dueExit)
    return dueExit.part === 'half' && hasClosedPart(evidence, id, symbol) ? null : 'close';
  const mayExit = exits.some(({ when }) =>
    mayHaveHeld(evidence, symbol, clock.now, (moment) => conditionOf(when).holds(when, moment)),
  );
  // Its code asks for an exit first.
  if (!entry || (held > 0 && mayExit)) return null;
  if (hasBeen(false, entry.when)) return 'wait no longer for';
  const price = market.latestPrice(symbol, since);
  const size = 'shares' in entry.size ? entry.size.shares : Math.floor(entry.size.cash / price);
  // With a part of a share, its code would go on to ask for an exit.
  const mayEnter = held === 0 || (plan.direction === 'long' && (held < 0 || held >= 1));
  const isWanted =
    size > 0 && mayEnter && held < size * (entry.steps - 0.5) - 1 && hasBeen(true, entry.when);
  return isWanted ? 'enter' : null;
}

/**
 * A half is closed once, and the code notes that it has asked. That isn't logged if others have closed
 * these shares. During a halt or for a few seconds, the code doesn't run: a position that begins then is
 * the old one to it.
 */
function hasClosedPart(evidence: Evidence, id: string, symbol: string): boolean {
  const openedAt =
    evidence.fills.findLast(
      (fill) =>
        fill.symbol === symbol &&
        evidence.market.isTrading(symbol, fill.time) &&
        [1, NEWS_MS].every((age) => !findHolding(symbol, fill.time - age, evidence)),
    )?.time ?? 0;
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
