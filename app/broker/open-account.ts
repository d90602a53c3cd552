import { isSameAccount } from '../shared/account-names';
import { textOfReply } from '../shared/api';
import type {
  AccountName,
  AccountSnapshot,
  BrokerReadFailure,
  DailyTradesSnapshot,
} from '../shared/broker-records';
import { codedText } from '../shared/coded-texts';
import { AppError, errorText, outcomeOf } from '../shared/errors';
import { readRecord } from '../shared/value-readers';
import { readStrategyRunnerLimits } from './config';
import type { Protection } from './protection';
import type { BrokerAccount, BrokerConfig, BrokerProvider } from './types';
import { forgetZeroCosts } from './unknown-costs';
import { within } from './within';

export type NamedAccount = BrokerAccount & AccountName & { protection: Protection };

/** An account with its orders and fills. */
export type WholeReading = AccountSnapshot & { trades: DailyTradesSnapshot };

export class UnreadableAccountError extends AppError {}

/** A failed read must not be mistaken for a flat account. */
function assertRead<Snapshot extends { success: true }>(
  reply: Snapshot | BrokerReadFailure,
): Snapshot {
  if (reply.success) return reply;
  const reason = textOfReply(reply, "The broker can't be read.");
  throw new UnreadableAccountError(reason, { outcome: 'notSent' });
}

/** Reads an account, so that something can be sent there. Rejects if a part of it can't be read. */
export async function readWhole(account: Pick<BrokerAccount, 'read'>): Promise<WholeReading> {
  const reading = await account.read().catch((error: unknown) => {
    const reason = errorText(error, "The broker can't be read.");
    throw new UnreadableAccountError(reason, { outcome: 'notSent', cause: error });
  });
  return { ...assertRead(reading.account), trades: assertRead(reading.trades) };
}

export async function readHoldings(broker: Pick<BrokerAccount, 'read'>) {
  const { positions, trades } = await readWhole(broker);
  const { openOrders, strategyShares } = trades;
  return { positions, openOrders, strategyShares };
}

/**
 * Throws if a request was meant for another account than the open one. The user may have switched
 * since, and order ids can occur in both.
 */
export function assertMeant(meant: unknown, account: AccountName): void {
  if (meant === undefined || isSameAccount(readRecord(meant), account)) return;
  throw new AppError(codedText('OTHER_ACCOUNT'), { outcome: 'notSent' });
}

/** Rethrows the error of an order, a change or a cancel, with a warning if it may stand all the same. */
function warnIfUnknown(error: unknown): never {
  const outcome = outcomeOf(error);
  if (outcome !== 'unknown') throw error;
  const reason = [errorText(error, 'No answer')];
  throw new AppError(codedText('MAY_HAVE_REACHED_BROKER', { reason }), { outcome, cause: error });
}

/**
 * Opens a broker's account. Its replies say which account they are about, and the list of protective
 * exits sees them.
 */
export async function openAccount(
  provider: BrokerProvider,
  config: BrokerConfig,
  protection: Protection,
): Promise<NamedAccount> {
  const account = await provider.openAccount(config);
  const { broker, accountKey } = account;
  // Interactive Brokers tells paper from live by the account's number.
  const { tradingMode } = provider.health(config);
  const accountName = { broker, tradingMode, accountKey };
  const name = <Reply extends object>(reply: Reply): Reply =>
    accountKey === null ? reply : { ...reply, accountKey };

  const listFills = async (since: number) => {
    const { brokerTimeoutMs } = readStrategyRunnerLimits();
    const fills = account.listFills?.(since) ?? Promise.resolve([]);
    return within(brokerTimeoutMs, 'The list of fills', fills);
  };
  const read = () =>
    protection.watch(async () => {
      const reading = await account.read();
      return { account: forgetZeroCosts(name(reading.account)), trades: name(reading.trades) };
    }, listFills);

  return {
    ...accountName,
    protection,
    read,
    async submitOrder(payload) {
      try {
        return name(await account.submitOrder(payload));
      } catch (error) {
        return warnIfUnknown(error);
      } finally {
        protection.noteSubmission();
        // Perhaps nobody else looks before its stop-loss ends.
        void read().catch(() => undefined);
      }
    },
    cancelOrder(orderId) {
      protection.keepStops(accountName, orderId);
      return account.cancelOrder(orderId).catch(warnIfUnknown);
    },
    modifyOrder(orderId, change) {
      protection.keepStops(accountName, orderId);
      return account.modifyOrder(orderId, change).catch(warnIfUnknown);
    },
  };
}
