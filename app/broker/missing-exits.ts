/**
 * The exits that each account has lost: refused by the broker, cancelled for another exit that then
 * failed, or ended with their day. The broker's own list is gone after a restart or the next morning,
 * while the shares are still bare.
 */
import { createLogger } from '../platform/logger';
import { createStoredList } from '../platform/stored-list';
import { resolveRuntimeDataPath } from '../python-runtime';
import type {
  AccountName,
  AccountReply,
  BrokerOrder,
  DailyTradesReply,
  RefusedOrder,
} from '../shared/broker-records';
import { etDateOf } from '../shared/market-time';
import { countMissingShares } from '../shared/missing-exits';
import { isRecent } from '../shared/recency';
import { createPlacedStops } from './placed-stops';

const logger = createLogger('MissingExits');

/** The position may not show the fill yet that has caused the exit's refusal. */
const MIN_AGE_MS = 60_000;

interface MissingExit {
  account: string;
  order: RefusedOrder;
  /** Milliseconds since 1970. */
  since: number;
  /** The shares were covered or closed since. */
  isSettled: boolean;
}

const keyOf = ({ broker, tradingMode }: AccountName) => `${broker} ${tradingMode}`;

export interface MissingExitsOptions {
  file?: string;
  placedStops?: ReturnType<typeof createPlacedStops>;
  now?: () => number;
}

export function createMissingExits({
  file = resolveRuntimeDataPath('data', 'missing_exits.json'),
  now = Date.now,
  placedStops = createPlacedStops({ now }),
}: MissingExitsOptions = {}) {
  const exits = createStoredList<MissingExit>({
    file,
    keyOf: ({ account, order }) => `${account} ${order.orderId}`,
    logger,
  });
  const openOrders = new Map<string, readonly BrokerOrder[]>();

  /** The broker may list a refused exit until the day ends. */
  const isKept = ({ isSettled, since }: MissingExit) =>
    !isSettled || etDateOf(since) === etDateOf(now());

  function add(account: string, orders: readonly RefusedOrder[]): void {
    const known = exits.get();
    const added = orders.filter(
      ({ role, orderId }) =>
        role !== 'parent' &&
        !known.some((exit) => exit.account === account && exit.order.orderId === orderId),
    );
    if (added.length === 0) return;
    const since = now();
    const entries = added.map((order) => ({ account, order, since, isSettled: false }));
    exits.change((all) => [...all, ...entries].filter(isKept));
  }

  return {
    add: (account: AccountName, order: RefusedOrder) => add(keyOf(account), [order]),

    /** Returns the reply with all exits that are still missing. */
    complete(reply: DailyTradesReply): DailyTradesReply {
      if (!reply.success) return reply;
      const account = keyOf(reply);
      const { refusedOrders = [] } = reply;
      openOrders.set(account, reply.openOrders);
      add(account, refusedOrders);
      // The simulation's orders never end by themselves.
      if (reply.broker !== 'simulation')
        add(account, placedStops.follow(account, reply.openOrders));
      const missing = exits
        .get()
        .filter((exit) => exit.account === account && !exit.isSettled)
        .map(({ order }) => order);
      const entries = refusedOrders.filter(({ role }) => role === 'parent');
      return entries.length + missing.length > 0 || reply.refusedOrders
        ? { ...reply, refusedOrders: [...entries, ...missing] }
        : reply;
    },

    /** Forgets the exits whose shares are covered or closed. */
    settle(reply: AccountReply): void {
      if (!reply.success) return;
      const account = keyOf(reply);
      add(account, placedStops.compare(account, reply.positions));
      const orders = openOrders.get(account);
      if (!orders) return;
      const isOver = (exit: MissingExit) =>
        exit.account === account &&
        !exit.isSettled &&
        !isRecent(exit.since, MIN_AGE_MS, now()) &&
        countMissingShares([exit.order], { positions: reply.positions, openOrders: orders }) === 0;
      if (!exits.get().some(isOver)) return;
      exits.change((all) =>
        all.map((exit) => (isOver(exit) ? { ...exit, isSettled: true } : exit)).filter(isKept),
      );
    },
  };
}

export type MissingExits = ReturnType<typeof createMissingExits>;
