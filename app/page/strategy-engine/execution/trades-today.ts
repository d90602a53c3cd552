/** The number and the P&L of today's strategy orders, for the daily risk limits. */
import { isSameAccount } from '../../../shared/account-names';
import type { AccountName } from '../../../shared/broker-records';
import { toEntryReference } from '../../../shared/exit-cover';
import { etDateOf } from '../../../shared/market-time';
import { isStopLoss } from '../../../shared/strategy-order-rules';
import type { Execution } from './journal';
import { referenceOf } from './records';
import type { ExecutionInputs } from './types';

const sumOf = (results: readonly (number | null | undefined)[]) =>
  results.reduce<number>((sum, result) => sum + (result ?? 0), 0);

/** Also counts those whose outcome isn't known: they may be open at the broker. */
const mayStand = ({ isUnderway, isSent }: Execution) => isUnderway || isSent;

/**
 * A stop-loss that a strategy sets or moves is no trade, just like one that comes with its entry. `exceptId`
 * excludes the order that is being checked.
 */
function countTrades(executions: readonly Execution[], now: number, exceptId?: string): number {
  const today = etDateOf(now);
  return executions.filter(({ record, isSent, isUnderway }) => {
    // The server may still refuse an exit that comes too soon.
    const counts = isSent || (isUnderway && record.payload.intent !== 'exit');
    const isOther = record.id !== exceptId && !isStopLoss(record);
    return counts && isOther && etDateOf(record.createdAt) === today;
  }).length;
}

/**
 * Returns the daily P&L, or null while it is unknown. Trades without a logged P&L use that of the
 * broker's fills, as the server's ledger divides it.
 */
function sumResults(
  executions: readonly Execution[],
  fills: ExecutionInputs['fills'],
  now: number,
): number | null {
  if (!fills) return null;
  const today = etDateOf(now);
  const orders = new Map(
    executions
      .filter(mayStand)
      .map((one) => [toEntryReference(referenceOf(one.record) ?? ''), one]),
  );
  const ofTrades = executions
    .filter(
      ({ closed, record }) => closed && etDateOf(closed.closedAt ?? record.createdAt) === today,
    )
    .map(({ closed }) => closed!.pnl);
  const ofFills = fills
    .filter(({ execTime }) => etDateOf(execTime) === today)
    .map(({ orderRef, realizedPnL, strategyPnL }) => {
      const order = orderRef ? orders.get(toEntryReference(orderRef)) : undefined;
      if (order?.closed) return 0;
      // To the ledger, an order with a reference of the author's own is the user's.
      return strategyPnL === undefined && order ? realizedPnL : strategyPnL;
    });
  return ofFills.includes(null) ? null : sumOf(ofTrades) + sumOf(ofFills);
}

/**
 * Each account has its own limits: another one's fills can't be read, and practice mustn't use up the
 * limits of real trading. Older lines of the log name no account, and count in all.
 */
export function summarizeToday(
  executions: readonly Execution[],
  fills: ExecutionInputs['fills'],
  { account, now, exceptId }: { account: AccountName | null; now: number; exceptId?: string },
) {
  const ofAccount = executions.filter(
    ({ record }) => !account || !record.account || isSameAccount(record.account, account),
  );
  return {
    liveTradesToday: countTrades(ofAccount, now, exceptId),
    strategyDailyPnlToday: sumResults(ofAccount, fills, now),
  };
}
