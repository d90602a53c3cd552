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
  AccountReply,
  BrokerOrder,
  BrokerPosition,
  BrokerSubmitResult,
  DailyTradesReply,
  DailyTradesSnapshot,
  RefusedOrder,
} from '../../shared/broker-records';
import { coverOf, isJumpedOver, isStopOrder } from '../../shared/exit-cover';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { etDateOf } from '../../shared/market-time';
import { countMissingShares } from '../../shared/missing-exits';
import { isRecent } from '../../shared/recency';
import { compareStop, findSubmittedStop, followStops, type AccountView } from './day-stops';
import { SETTLING_MS, type DisplacedExit, type ExitRecord, type MissingExit } from './records';

export type { DisplacedExit } from './records';

const logger = createLogger('Protection');

const isDayStop = (record: ExitRecord) => record.state === 'working';
const isDisplaced = (record: ExitRecord) => record.state === 'displaced';

/** Returns the refused exits that aren't known yet. */
function listRefused(
  refusedOrders: readonly RefusedOrder[],
  known: readonly ExitRecord[],
  { account, now: since }: AccountView,
): MissingExit[] {
  const ids = known.map(({ order }) => order.orderId);
  return refusedOrders
    .filter(({ role, orderId }) => role !== 'parent' && !ids.includes(orderId))
    .map((order) => ({ account, order, since, state: 'missing' }));
}

/** Returns the stop-losses that work on, but can't fill any more. */
const findJumpedOver = (
  openOrders: readonly BrokerOrder[],
  positions: readonly BrokerPosition[],
): RefusedOrder[] =>
  positions.flatMap(({ symbol, marketPrice }) =>
    coverOf({ positions, openOrders }, symbol)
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
  const latestPositions = new Map<string, readonly BrokerPosition[]>();
  const latestOrders = new Map<string, readonly BrokerOrder[]>();

  const keyOf = ({ broker, tradingMode, accountKey }: AccountName) =>
    [broker, tradingMode, accountKey].join(' ');

  function view({ broker, tradingMode, accountKey }: AccountName): AccountView {
    const account = { broker, tradingMode, accountKey };
    return { account, positions: latestPositions.get(keyOf(account)) ?? null, now: now() };
  }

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
    /** Takes an account's orders. Returns them with all exits that it misses. */
    followOrders(reply: DailyTradesReply): DailyTradesReply {
      if (!reply.success) return reply;
      const { openOrders, refusedOrders = [] } = reply;
      latestOrders.set(keyOf(reply), openOrders);
      const current = view(reply);
      const refusedIds = refusedOrders.map(({ orderId }) => orderId);
      change(reply, (own) => {
        const others = own.filter((record) => !isDayStop(record));
        const stops = own
          .filter(isDayStop)
          .filter(({ order }) => !refusedIds.includes(order.orderId));
        return [
          ...others,
          ...listRefused(refusedOrders, others, current),
          // The simulation's orders never end by themselves.
          ...(reply.broker === 'simulation' ? [] : followStops(stops, openOrders, current)),
        ];
      });
      const missing = records
        .get()
        .filter(({ state, account }) => state === 'missing' && isSameAccount(account, reply))
        .map(({ order }) => order);
      missing.push(...findJumpedOver(openOrders, current.positions ?? []));
      const entries = refusedOrders.filter(({ role }) => role === 'parent');
      return entries.length + missing.length > 0 || reply.refusedOrders
        ? { ...reply, refusedOrders: [...entries, ...missing] }
        : reply;
    },

    /** Takes an account's positions. Settles the exits whose shares are covered or closed. */
    followPositions(reply: AccountReply): void {
      if (!reply.success) return;
      const { positions } = reply;
      latestPositions.set(keyOf(reply), positions);
      const openOrders = latestOrders.get(keyOf(reply));
      /** Whether the exit's entry may still fill. After a start, the orders are unknown at first. */
      const isAwaited = ({ entryId }: RefusedOrder) =>
        openOrders?.some(({ orderId }) => orderId === entryId) ?? true;
      const settle = (record: MissingExit): MissingExit => {
        const { order, since, coveredSince = now() } = record;
        // The position may not show the fill yet that has caused the exit's refusal.
        if (!openOrders || isRecent(since, SETTLING_MS, now())) return record;
        const isBareBeside = (orders: readonly BrokerOrder[]) =>
          countMissingShares([order], { positions, openOrders: orders }) > 0;
        if (isAwaited(order)) return { ...record, coveredSince: undefined, awaitsEntry: true };
        // The position follows the fill.
        if (record.awaitsEntry) return { ...record, awaitsEntry: undefined, since: now() };
        if (isBareBeside(openOrders)) return { ...record, coveredSince: undefined };
        return isBareBeside([]) && isRecent(coveredSince, SETTLING_MS, now())
          ? { ...record, coveredSince }
          : { ...record, state: 'settled' };
      };
      change(reply, (own) =>
        own.flatMap((record): ExitRecord[] => {
          if (record.state === 'working')
            return compareStop(record, positions, isAwaited(record.order), now());
          return [record.state === 'missing' ? settle(record) : record];
        }),
      );
    },

    /** Call it before an order is sent. Returns the function that takes what the broker has made of it. */
    followSubmission(payload: ManualOrderPayload): (result: BrokerSubmitResult) => void {
      const sentAt = now();
      return (result) => {
        if (result.broker === 'simulation') return;
        const stop = findSubmittedStop(payload, result, view(result), sentAt);
        if (stop) change(result, (own) => [...own, stop]);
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
      const { account, now: since } = view(source);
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
