/**
 * Ends the entries of strategies whose day is over: today, the strategy decides anew. They are sent as lasting
 * orders, since the broker would end their exits with them.
 */
import type { BrokerOrder } from '../../shared/broker-records';
import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import type { ManualOrderPayload } from '../../shared/manual-orders';
import { isClientStrategy, readOwner } from '../../shared/strategy-order-rules';
import { isBeingCancelled } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import { UnreadableAccountError, type NamedAccount } from '../open-account';
import { waitUntilGone } from './give-way';

/** Call it after each reading, which doesn't wait for the broker. An entry that stays is tried again. */
export function cancelPastEntries(account: NamedAccount): void {
  for (const { orderId, status } of account.protection.listPastEntries(account))
    if (!isBeingCancelled(status)) void account.cancelOrder(orderId).catch(() => undefined);
}

/** Before each look. The order's price is stale afterwards. */
const PAUSES_MS = [0, 250, 500, 1_000, 2_000, 5_000, 5_000, 5_000, 5_000, 5_000];

/**
 * Call it before a strategy's order is sent. Its past entry may fill until the broker has carried out the cancel,
 * and the strategy would buy twice. Rejects if it has just filled, or stays.
 */
export async function waitForPastEntry(
  account: NamedAccount,
  { symbol, orderRef }: ManualOrderPayload,
): Promise<void> {
  const { protection } = account;
  // The orders of Python strategies name only their signals, so these wait for one another's.
  const owner = readOwner(orderRef);
  const past = protection
    .listPastEntries(account)
    .filter((entry) => isSameSymbol(entry.symbol, symbol) && readOwner(entry.orderRef) === owner);
  if (past.length === 0) return;
  const countHeld = () =>
    protection
      .listStrategyShares(account)
      .filter((own) => isSameSymbol(own.symbol, symbol))
      .filter(({ strategyId }) => (owner ? strategyId === owner : !isClientStrategy(strategyId)))
      .reduce((sum, { shares }) => sum + shares, 0);
  const held = countHeld();
  const isPast = ({ orderId }: BrokerOrder) => past.some((entry) => entry.orderId === orderId);
  await waitUntilGone(account, isPast, PAUSES_MS).catch((error: unknown) => {
    if (error instanceof UnreadableAccountError) throw error;
    throw new AppError(codedText('EARLIER_ENTRY_OPEN'), { cause: error });
  });
  if (countHeld() !== held)
    throw new AppError(codedText('POSITION_CHANGED'), { outcome: 'notSent' });
}
