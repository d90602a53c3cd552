import type { AccountReply } from '../shared/broker-records';
import { dollarRateOf } from '../shared/dollar-rate';

/**
 * Brokers report a cost of 0 for shares that were transferred, and count their whole value as a gain.
 * Nobody knows what they have cost, so both are null, and the account's total leaves them out.
 */
export function forgetZeroCosts(account: AccountReply): AccountReply {
  if (!account.success) return account;
  const isKnown = ({ averageCost }: { averageCost: number | null }) => averageCost !== 0;
  const gain = account.positions
    .filter((position) => !isKnown(position) && !position.instrument)
    .reduce((sum, { unrealizedPnL }) => sum + (unrealizedPnL ?? 0), 0);
  const total = account.unrealizedPnL;
  return {
    ...account,
    unrealizedPnL: total === null ? null : total - gain * (dollarRateOf(account) ?? 0),
    positions: account.positions.map((position) =>
      isKnown(position) ? position : { ...position, averageCost: null, unrealizedPnL: null },
    ),
  };
}
