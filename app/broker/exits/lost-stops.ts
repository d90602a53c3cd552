/**
 * The stop-losses that exits have cancelled and whose shares may still be held. They are on disk
 * before the first cancel, so that the next start of the server finds what a crash has left bare.
 */
import { createLogger } from '../../platform/logger';
import { createStoredList } from '../../platform/stored-list';
import { resolveRuntimeDataPath } from '../../python-runtime';
import type { BrokerMeta, BrokerOrder } from '../../shared/broker-records';
import { errorMessage } from '../../shared/errors';
import { etDateOf } from '../../shared/market-time';
import { isRecent } from '../../shared/recency';
import { isSameSymbol } from '../../shared/symbols';
import type { MissingExits } from '../missing-exits';
import type { BrokerRouter } from '../router';
import { restoreStops, type LostStops } from './restore-stops';

const logger = createLogger('PositionExits');

/** A lost order may still reach the broker, and a position may not show its last fill yet. */
const LOOK_AFTER_MS = 30_000;

export interface LostStopsRecord extends LostStops {
  account: Pick<BrokerMeta, 'broker' | 'tradingMode'> & { accountId: string | null };
  /** Of the position. Another cost means another position, for which the old stop may be wrong. */
  averageCost: number | null;
  /** Milliseconds since 1970. */
  lostAt: number;
  /**
   * The take-profits that were cancelled with them. They aren't put back, since a new one wouldn't end
   * with the new stop-loss. Missing in records of older versions.
   */
  targets?: readonly BrokerOrder[];
}

/** After `closed`, the exit has filled. */
type SettledState = 'closed' | 'notNeeded' | 'restored' | 'missing';

export interface LostStopsOptions {
  router: BrokerRouter;
  missingExits: Pick<MissingExits, 'add'>;
  file?: string;
  now?: () => number;
}

export function createLostStops({
  router,
  missingExits,
  file = resolveRuntimeDataPath('data', 'cancelled_stops.json'),
  now = Date.now,
}: LostStopsOptions) {
  const records = createStoredList<LostStopsRecord>({
    file,
    keyOf: ({ account, symbol, lostAt }) =>
      [account.broker, account.accountId, symbol, lostAt].join(' '),
    logger,
  });
  let timer: NodeJS.Timeout | undefined;

  function report(
    { account }: LostStopsRecord,
    exits: readonly BrokerOrder[],
    role: 'stop-loss' | 'take-profit',
  ): void {
    for (const { orderId, symbol, action, remaining: quantity } of exits) {
      const order = { orderId, symbol, action, quantity, role, reason: null };
      missingExits.add(account, { ...order, cause: 'exit' });
    }
  }

  /** Ends the care for the record, and reports the exits that stay missing. */
  function settle(record: LostStopsRecord, state: SettledState): void {
    // A record that stays on disk is only looked at once more.
    records.change((all) => all.filter((one) => one !== record));
    if (state === 'missing') report(record, record.stops, 'stop-loss');
    if (state !== 'closed') report(record, record.targets ?? [], 'take-profit');
  }

  /** Puts the stops back where that is still due, and forgets them. */
  async function look(record: LostStopsRecord): Promise<void> {
    const { account, symbol } = record;
    if (router.nameBroker() !== account.broker) return;
    await router.takeTurn(symbol, {}, async (open) => {
      const { tradingMode, accountId, positions } = await open.getPositions();
      const isMeant = tradingMode === account.tradingMode && accountId === account.accountId;
      // An exit may have settled the matter while this one waited for its turn.
      if (!isMeant || !records.get().includes(record)) return;
      const held = positions.find((one) => isSameSymbol(one.symbol, symbol));
      const isFresh =
        etDateOf(record.lostAt) === etDateOf(now()) &&
        (held?.averageCost ?? null) === record.averageCost;
      // The user decides about a position that has changed since, and about yesterday's.
      const state = held && !isFresh ? 'missing' : await restoreStops(open, record, now());
      if (state === 'exiting') return;
      if (state !== 'notNeeded')
        logger.warn(`The stop-loss of ${symbol} after a failed exit:`, state);
      settle(record, state);
    });
  }

  async function lookAtAll(): Promise<void> {
    for (const record of records.get()) {
      if (isRecent(record.lostAt, LOOK_AFTER_MS, now())) continue;
      await look(record).catch((error: unknown) => {
        const reason = errorMessage(error, 'no reason');
        logger.warn(`Can't tell yet whether ${record.symbol} has its stop-loss:`, reason);
      });
    }
  }

  return {
    /** Call it before the first cancel. A file that can't be written doesn't hold up the exit. */
    add(record: LostStopsRecord): void {
      records.change((all) => [...all, record]);
    },
    settle,

    /** Looks after all records, also those that an earlier run has left. */
    start(): void {
      const next = () => {
        timer = setTimeout(() => void lookAtAll().finally(next), LOOK_AFTER_MS / 3).unref();
      };
      next();
    },
    stop: () => clearTimeout(timer),
  };
}

export type LostStopsKeeper = ReturnType<typeof createLostStops>;
