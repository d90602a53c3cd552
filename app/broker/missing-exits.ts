/**
 * The exits that each account has lost: refused by the broker, cancelled for another exit that then
 * failed, or ended with their day. The broker's own list is gone after a restart or the next morning,
 * while the shares are still bare.
 */
import { readTextFileSync, replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { resolveRuntimeDataPath } from '../python-runtime';
import type {
  AccountReply,
  BrokerMeta,
  BrokerOrder,
  DailyTradesReply,
  RefusedOrder,
} from '../shared/broker-records';
import { errorMessage } from '../shared/errors';
import { parseJson } from '../shared/json';
import { etDateOf } from '../shared/market-time';
import { countMissingShares } from '../shared/missing-exits';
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

export type AccountName = Pick<BrokerMeta, 'broker' | 'tradingMode'>;

const keyOf = ({ broker, tradingMode }: AccountName) => `${broker} ${tradingMode}`;

export interface MissingExitsOptions {
  file?: string;
  followStops?: ReturnType<typeof createPlacedStops>;
  now?: () => number;
}

export function createMissingExits({
  file = resolveRuntimeDataPath('data', 'missing_exits.json'),
  now = Date.now,
  followStops = createPlacedStops({ now }),
}: MissingExitsOptions = {}) {
  // A damaged file only costs the notices.
  const stored = parseJson(readTextFileSync(file) ?? '');
  let exits = Array.isArray(stored) ? (stored as MissingExit[]) : [];
  const openOrders = new Map<string, readonly BrokerOrder[]>();

  function change(next: MissingExit[]): void {
    // The broker may list a refused exit until the day ends.
    exits = next.filter(
      ({ isSettled, since }) => !isSettled || etDateOf(since) === etDateOf(now()),
    );
    try {
      replaceFileSync(file, JSON.stringify(exits, null, 2));
    } catch (error) {
      logger.error('Failed to save:', errorMessage(error, 'unwritable'));
    }
  }

  function add(account: string, orders: readonly RefusedOrder[]): void {
    const added = orders.filter(
      ({ role, orderId }) =>
        role !== 'parent' &&
        !exits.some((exit) => exit.account === account && exit.order.orderId === orderId),
    );
    if (added.length === 0) return;
    const since = now();
    change([...exits, ...added.map((order) => ({ account, order, since, isSettled: false }))]);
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
      if (reply.broker !== 'simulation') add(account, followStops(account, reply.openOrders));
      const missing = exits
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
      const orders = openOrders.get(account);
      if (!orders) return;
      const isOver = (exit: MissingExit) =>
        exit.account === account &&
        !exit.isSettled &&
        now() - exit.since > MIN_AGE_MS &&
        countMissingShares([exit.order], { positions: reply.positions, openOrders: orders }) === 0;
      if (!exits.some(isOver)) return;
      change(exits.map((exit) => (isOver(exit) ? { ...exit, isSettled: true } : exit)));
    },
  };
}

export type MissingExits = ReturnType<typeof createMissingExits>;
