/**
 * The one list of the exits that protect each account's shares, or were to. The broker's own lists are
 * gone after a restart or the next morning, while the shares are still bare.
 *
 * An exit is missing when the broker has refused it, when it gave way to another exit that then failed,
 * and when the day to which it was limited is over.
 */
import { createLogger } from '../../platform/logger';
import { createStoredList } from '../../platform/stored-list';
import { resolveRuntimeDataPath } from '../../python-runtime';
import { isSameAccount } from '../../shared/account-names';
import type {
  AccountName,
  BrokerOrder,
  BrokerSubmitResult,
  DailyTradesSnapshot,
  RefusedOrder,
} from '../../shared/broker-records';
import { brokerTraits } from '../../shared/broker-traits';
import { coverOf, isJumpedOver, isStopOrder, type Holdings } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { etDateOf } from '../../shared/market-time';
import { countMissingShares } from '../../shared/missing-exits';
import type { AccountReading } from '../types';
import { findSubmittedStop, followStops } from './day-stops';
import type { DisplacedExit, ExitRecord, MissingExit } from './records';

export type { DisplacedExit } from './records';

const logger = createLogger('Protection');

const isDayStop = (record: ExitRecord) => record.state === 'working';
const isDisplaced = (record: ExitRecord) => record.state === 'displaced';

/** Returns the refused exits that aren't known yet. */
function listRefused(
  refusedOrders: readonly RefusedOrder[],
  known: readonly ExitRecord[],
  account: AccountName,
  since: number,
): MissingExit[] {
  const ids = known.map(({ order }) => order.orderId);
  return refusedOrders
    .filter(({ role, orderId }) => role !== 'parent' && !ids.includes(orderId))
    .map((order) => ({ account, order, since, state: 'missing' }));
}

/** Returns the stop-losses that work on, but can't fill any more. */
const findJumpedOver = (holdings: Holdings): RefusedOrder[] =>
  holdings.positions.flatMap(({ symbol, marketPrice }) =>
    coverOf(holdings, symbol)
      .exits.filter((order) => isJumpedOver(order, marketPrice))
      .map(({ orderId, symbol: name, action, remaining: quantity }) => {
        const order = { orderId, symbol: name, action, quantity, reason: null };
        return { ...order, role: 'stop-loss', cause: 'gap' };
      }),
  );

export interface ProtectionOptions {
  file?: string;
  now?: () => number;
}

export function createProtection({
  file = resolveRuntimeDataPath('data', 'protective_exits.json'),
  now = Date.now,
}: ProtectionOptions = {}) {
  const records = createStoredList<ExitRecord>({
    file,
    keyOf: ({ account, order, state, since }) =>
      [account.broker, account.accountKey, order.orderId, state, since].join(' '),
    logger,
  });
  /** The accounts as they were last read. */
  const latest = new Map<string, Holdings>();

  const keyOf = ({ broker, tradingMode, accountKey }: AccountName) =>
    [broker, tradingMode, accountKey].join(' ');

  const nameOf = ({ broker, tradingMode, accountKey }: AccountName): AccountName => ({
    broker,
    tradingMode,
    accountKey,
  });

  /** The broker may list a refused exit until the day ends. */
  const isKept = ({ state, since }: ExitRecord) =>
    state !== 'settled' || etDateOf(since) === etDateOf(now());

  /** Changes the records of one account. */
  function change(
    account: AccountName,
    update: (own: readonly ExitRecord[]) => readonly ExitRecord[],
  ): void {
    const own = records.get().filter((record) => isSameAccount(record.account, account));
    const next = update(own).filter(isKept);
    // Accounts are read all the time, and seldom bring news.
    if (JSON.stringify(next) === JSON.stringify(own)) return;
    records.change((all) => [...all.filter((record) => !own.includes(record)), ...next]);
  }

  return {
    /** Reads an account. Returns it with all exits that it misses. */
    async watch(read: () => Promise<AccountReading>): Promise<AccountReading> {
      const startedAt = now();
      const { account, trades } = await read();
      if (!trades.success) return { account, trades };
      const { openOrders, refusedOrders = [] } = trades;
      const name = nameOf(trades);
      const holdings = { positions: account.success ? account.positions : [], openOrders };
      const refusedIds = refusedOrders.map(({ orderId }) => orderId);
      /** Whether the exit's shares are covered or closed, and no more can come. */
      const isSettled = ({ order }: ExitRecord) =>
        openOrders.every(({ orderId }) => orderId !== order.entryId) &&
        countMissingShares([order], holdings) === 0;
      if (account.success) {
        latest.set(keyOf(name), holdings);
        change(name, (own) => {
          const others = own.filter((record) => !isDayStop(record));
          const stops = own
            .filter(isDayStop)
            .filter(({ order }) => !refusedIds.includes(order.orderId));
          return [
            ...others.map((record) =>
              record.state === 'missing' && isSettled(record)
                ? { ...record, state: 'settled' as const }
                : record,
            ),
            ...listRefused(refusedOrders, others, name, now()),
            ...(brokerTraits[name.broker].endsDayOrders
              ? followStops(stops, holdings, name, { startedAt, now: now() })
              : []),
          ];
        });
      }
      const missing = records
        .get()
        .filter((record) => record.state === 'missing' && isSameAccount(record.account, name))
        .map(({ order }) => order);
      const entries = refusedOrders.filter(({ role }) => role === 'parent');
      const reported = [...entries, ...missing, ...findJumpedOver(holdings)];
      const isSilent = reported.length === 0 && !trades.refusedOrders;
      return { account, trades: isSilent ? trades : { ...trades, refusedOrders: reported } };
    },

    /** Call it before an order is sent. Returns the function that takes what the broker has made of it. */
    followSubmission(payload: ManualOrderPayload): (result: BrokerSubmitResult) => void {
      const sentAt = now();
      return (result) => {
        if (!brokerTraits[result.broker].endsDayOrders) return;
        const name = nameOf(result);
        const times = { sentAt, now: now(), before: latest.get(keyOf(name)) };
        const stop = findSubmittedStop(payload, result, name, times);
        if (stop) change(name, (own) => [...own, stop]);
      };
    },

    /**
     * Notes the exits that an act of our own is about to change, so that the next start of the server
     * finds what a crash has left bare. A file that can't be written doesn't hold up the act.
     */
    displace(
      source: AccountName & Pick<DailyTradesSnapshot, 'openOrders'>,
      exits: readonly BrokerOrder[],
      reason: Pick<DisplacedExit, 'averageCost' | 'gaveWayTo'>,
    ): DisplacedExit[] {
      const account = nameOf(source);
      const since = now();
      const displaced = exits.map((terms): DisplacedExit => {
        const entryFilled = source.openOrders.find((one) => one.orderId === terms.parentId)?.filled;
        const { orderId, symbol, action, remaining: quantity } = terms;
        const role = isStopOrder(terms) ? 'stop-loss' : 'take-profit';
        const order = { orderId, symbol, action, quantity, role, reason: null } as const;
        return {
          account,
          order: { ...order, cause: 'exit' },
          since,
          state: 'displaced',
          terms,
          ...(entryFilled !== undefined && { entryFilled }),
          ...reason,
        };
      });
      /** Such as that of an earlier exit, to which it didn't give way in the end. */
      const isOutdated = ({ order }: ExitRecord) =>
        displaced.some(
          (one) => one.order.orderId === order.orderId && one.order.quantity >= order.quantity,
        );
      change(account, (own) => [...own.filter((record) => !isOutdated(record)), ...displaced]);
      return displaced;
    },

    /** Returns the exits whose fate is open, also those that an earlier run of the server has left. */
    listDisplaced: (): DisplacedExit[] => records.get().filter(isDisplaced),

    /** Ends the care for displaced exits. Those in `missing` are reported from now on. */
    settle(exits: readonly DisplacedExit[], missing: readonly DisplacedExit[]): void {
      const report = ({ account, order, since }: DisplacedExit): MissingExit => ({
        account,
        order,
        since,
        state: 'missing',
      });
      records.change((all) => [
        ...all.filter((record) => !exits.some((one) => one === record)),
        ...missing.map(report),
      ]);
    },
  };
}

export type Protection = ReturnType<typeof createProtection>;
