/**
 * Knows which shares are to have a stop-loss or take-profit, and which of them lack it. The broker's own
 * lists are gone after a restart or the next morning, while the shares are still bare.
 */
import { createLogger } from '../../platform/logger';
import { createStoredList } from '../../platform/stored-list';
import { resolveRuntimeDataPath } from '../../python-runtime';
import { isSameAccount } from '../../shared/account-names';
import type {
  AccountName,
  BrokerOrder,
  BrokerSubmitResult,
  OrderId,
} from '../../shared/broker-records';
import { brokerTraits } from '../../shared/broker-traits';
import { isStopOrder } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { judgeSubmission } from '../../shared/submitted-orders';
import { canonicalSymbol } from '../../shared/symbols';
import type { AccountReading } from '../types';
import { findDayEnd } from './day-end';
import { followExits } from './follow-exits';
import { countLost, describeExit, type ProtectedHoldings } from './lacking-exits';
import { listMissing } from './missing-exits';
import { readStoredExit, type ProtectiveExit } from './records';

export { countLacking } from './lacking-exits';
export type { ProtectiveExit } from './records';

export interface ProtectionOptions {
  file?: string;
  now?: () => number;
}

const nothingRead: ProtectedHoldings = { positions: [], openOrders: [] };

const keyOf = ({ broker, tradingMode, accountKey }: AccountName) =>
  [broker, tradingMode, accountKey].join(' ');

export function createProtection({
  file = resolveRuntimeDataPath('data', 'protective_exits.json'),
  now = Date.now,
}: ProtectionOptions = {}) {
  const stored = createStoredList<ProtectiveExit>({
    file,
    keyOf: ({ account, order }) =>
      `${keyOf(account)} ${order.orderId}`,
    logger: createLogger('Protection'),
  });
  const list = () => stored.get().map(readStoredExit);
  /** The accounts as they were last read. */
  const latest = new Map<string, ProtectedHoldings>();

  const nameOf = ({ broker, tradingMode, accountKey }: AccountName): AccountName => ({
    broker,
    tradingMode,
    accountKey,
  });
  const findHoldings = (account: AccountName) => latest.get(keyOf(account)) ?? nothingRead;
  const listOwn = (account: AccountName) =>
    list().filter((exit) => isSameAccount(exit.account, account));

  const findOrder = (account: AccountName, id: OrderId) =>
    findHoldings(account).openOrders.find(({ orderId }) => String(orderId) === String(id));

  function replace(before: readonly ProtectiveExit[], after: readonly ProtectiveExit[]): void {
    // Accounts are read all the time, and seldom bring news.
    if (JSON.stringify(after) === JSON.stringify(before)) return;
    const isReplaced = (exit: ProtectiveExit) =>
      [...before, ...after].some(
        (one) =>
          one.order.orderId === exit.order.orderId && isSameAccount(one.account, exit.account),
      );
    stored.change((all) => [
      ...all.map(readStoredExit).filter((exit) => !isReplaced(exit)),
      ...after,
    ]);
  }

  function displaceAll(exits: readonly ProtectiveExit[]): ProtectiveExit[] {
    const displaced = exits.map((exit) => ({ ...exit, displacedAt: now() }));
    replace(exits, displaced);
    return displaced;
  }

  return {
    /** Reads an account. Adds the exits that it misses. */
    async watch(read: () => Promise<AccountReading>): Promise<AccountReading> {
      const before = new Set(list().map(({ order }) => order.orderId));
      const { account, trades } = await read();
      if (!trades.success) return { account, trades };
      const { openOrders, refusedOrders = [] } = trades;
      const name = nameOf(trades);
      const { positions } = account.success ? account : findHoldings(name);
      const holdings = { positions, openOrders };
      const own = listOwn(name);
      // The reading may lack an order that was placed meanwhile, or have its fills alone.
      const isOutdated = own.some(({ order }) => !before.has(order.orderId));
      if (account.success && !isOutdated) {
        const next = followExits(own, { account: name, holdings, refusedOrders, now: now() });
        latest.set(keyOf(name), holdings);
        replace(own, next);
      }
      const missingExits = listMissing(name.broker, listOwn(name), holdings);
      return { account, trades: { ...trades, missingExits } };
    },

    /**
     * Call it before an order is sent. Returns the function that takes what the broker has made of it:
     * perhaps nobody looks before the day of its stop-loss ends.
     */
    followSubmission(payload: ManualOrderPayload): (result: BrokerSubmitResult) => void {
      // The answer may come later than the day's end, once the computer is awake again.
      const sentAt = now();
      return (result) => {
        const { symbol, quantity, tif, outsideRth, orderRef } = payload;
        const { parent, isRefused } = judgeSubmission(result);
        const leg = result.orders.find(({ role }) => role === 'stop-loss');
        const stop = leg ?? parent;
        if (isRefused || !stop || !isStopOrder({ orderType: stop.type })) return;
        const parentId = leg && parent ? parent.orderId : null;
        const remaining = leg ? (result.stopLossQuantity ?? quantity) : quantity;
        const terms = { symbol, tif, outsideRth, orderRef, parentId, remaining };
        const order = { ...stop, ...terms, orderType: stop.type };
        const account = nameOf(result);
        const endsAt = findDayEnd(account.broker, order, sentAt);
        const known = listOwn(account);
        const exit = describeExit(order, { account, endsAt }, known, findHoldings(account));
        // On its own, it is for shares that are held already.
        const free = leg ? exit.free : Math.max(0, exit.free - quantity);
        replace([], [{ ...exit, free }]);
      };
    },

    /**
     * Call it before an entry is cancelled or changed: the broker ends its stop-loss with it, although
     * that protects what the entry has bought, or buys meanwhile.
     */
    keepStops(account: AccountName, entryId: OrderId): void {
      const stops = listOwn(account).filter(
        ({ role, order, lost }) =>
          !lost && role === 'stop-loss' && String(order.parentId) === String(entryId),
      );
      const entryFilled = findOrder(account, entryId)?.filled ?? 0;
      displaceAll(stops.map((exit) => ({ ...exit, entryFilled })));
    },

    /**
     * Call it before the user cancels an order. Returns the function to call afterwards: its shares are to
     * have none.
     */
    forget(account: AccountName, orderId: OrderId): () => void {
      const entryId =
        brokerTraits[account.broker].cancelsLegsTogether && findOrder(account, orderId)?.parentId;
      const isMeant = ({ order }: ProtectiveExit) =>
        String(order.orderId) === String(orderId) || (entryId && order.parentId === entryId);
      return () => replace(listOwn(account).filter(isMeant), []);
    },

    /** Call it before an exit of ours takes the place of these orders, wholly or in part. */
    displace(source: AccountName, orders: readonly BrokerOrder[]): ProtectiveExit[] {
      const account = nameOf(source);
      const own = listOwn(account);
      // `remaining` may leave out the shares that the entry has still to open.
      const describe = (order: BrokerOrder) =>
        own.find((exit) => exit.order.orderId === order.orderId) ??
        describeExit(order, { account, endsAt: null }, own, findHoldings(account));
      return displaceAll(orders.map(describe));
    },

    /**
     * Returns the exits whose fate is open, also those that an earlier run of the server has left: one
     * list for each position.
     */
    groupDisplaced(): ReadonlyMap<string, ProtectiveExit[]> {
      const groups = new Map<string, ProtectiveExit[]>();
      for (const exit of list().filter(({ displacedAt }) => displacedAt)) {
        const { symbol, action } = exit.order;
        const key = [keyOf(exit.account), canonicalSymbol(symbol), action].join(' ');
        groups.set(key, [...(groups.get(key) ?? []), exit]);
      }
      return groups;
    },

    /** Ends the care for displaced exits. Those in `missing` are reported from now on. */
    settle(exits: readonly ProtectiveExit[], missing: readonly ProtectiveExit[]): void {
      const describeLost = ({ displacedAt, order, ...exit }: ProtectiveExit): ProtectiveExit => {
        const others = listOwn(exit.account).filter((one) => one.lost);
        const bareByOthers = countLost({ ...exit, order }, others, findHoldings(exit.account));
        return {
          ...exit,
          free: Math.max(0, exit.free - bareByOthers),
          // The order may go on for fewer shares.
          order: { ...order, orderId: `${order.orderId}@${displacedAt}` },
          lost: { cause: 'exit', reason: null },
        };
      };
      replace(exits, missing.map(describeLost));
    },
  };
}

export type Protection = ReturnType<typeof createProtection>;
