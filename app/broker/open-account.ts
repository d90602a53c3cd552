import { isSameAccount } from '../shared/account-names';
import { textOfReply } from '../shared/api';
import type {
  AccountName,
  AccountSnapshot,
  BrokerActionResult,
  BrokerId,
  BrokerReadFailure,
  BrokerSubmitResult,
  DailyTradesSnapshot,
  OrderId,
} from '../shared/broker-records';
import { codedText } from '../shared/coded-texts';
import { AppError, NotSentError } from '../shared/errors';
import type { ManualOrderPayload } from '../shared/manual-orders';
import { readRecord } from '../shared/value-readers';
import type { BrokerConfig, BrokerProvider, OrderChange } from './types';

/** A failed read must not be mistaken for a flat account. */
export function assertRead<Snapshot extends { success: true }>(
  reply: Snapshot | BrokerReadFailure,
): Snapshot {
  if (reply.success) return reply;
  throw new AppError(textOfReply(reply, "The broker can't be read."));
}

/**
 * Throws if a request was meant for another account than the active one. The user may have switched
 * since, and order ids can occur in both.
 */
export async function assertActive(
  account: unknown,
  provider: BrokerProvider,
  config: BrokerConfig,
): Promise<void> {
  if (account === undefined) return;
  const meant = readRecord(account) as Partial<AccountName>;
  const isNamed = meant.broker === provider.id && meant.accountKey;
  // First, because Interactive Brokers tells paper from live by the account's number.
  const accountKey = isNamed ? await provider.identify(config) : null;
  const { broker, tradingMode } = provider.health(config);
  if (!isSameAccount(meant, { broker, tradingMode, accountKey }))
    throw new NotSentError(codedText('OTHER_ACCOUNT'));
}

/**
 * A broker under the settings of one moment, so that all steps of an operation reach the same
 * account. Reads reject when they fail.
 */
export interface OpenAccount {
  readonly broker: BrokerId;
  getPositions(): Promise<AccountSnapshot>;
  getDailyTrades(): Promise<DailyTradesSnapshot>;
  submitOrder(payload: ManualOrderPayload): Promise<BrokerSubmitResult>;
  cancelOrder(orderId: OrderId): Promise<BrokerActionResult>;
  modifyOrder(orderId: OrderId, change: OrderChange): Promise<BrokerActionResult>;
}

export function openAccount(provider: BrokerProvider, config: BrokerConfig): OpenAccount {
  return {
    broker: provider.id,
    getPositions: async () => assertRead(await provider.getPositions(config)),
    getDailyTrades: async () => assertRead(await provider.getDailyTrades(config)),
    submitOrder: (payload) => provider.submitOrder(payload, config),
    cancelOrder: (orderId) => provider.cancelOrder(String(orderId), config),
    modifyOrder: (orderId, change) => provider.modifyOrder(String(orderId), change, config),
  };
}
