import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import type { StrategyAccount } from '../../shared/strategy-executions';

/** An account as in the broker's replies, perhaps with missing fields. */
export type AccountSource = {
  [Name in keyof StrategyAccount]?: StrategyAccount[Name] | null;
};

/** Returns null if the broker didn't identify the account. */
export function readStrategyAccount(
  source: AccountSource | null | undefined,
): StrategyAccount | null {
  if (!source) return null;
  const { broker, brokerLabel, tradingMode, accountKey } = source;
  if (!broker || !tradingMode) return null;
  return { broker, brokerLabel: brokerLabel ?? broker, tradingMode, accountKey };
}

/** Interactive Brokers' label is the same for the paper and the live account. */
export function labelAccount(account: StrategyAccount | null | undefined): string {
  if (!account) return 'unknown';
  const { broker, brokerLabel, tradingMode } = account;
  return broker === 'ib'
    ? `${brokerLabel} (${tradingMode === 'live' ? 'Live' : 'Paper'})`
    : brokerLabel;
}

/** The active account isn't the one that the order is meant for. */
export class OtherAccountError extends AppError {
  override name = 'OtherAccountError';

  constructor(readonly activeAccount: StrategyAccount | null) {
    super(codedText('ORDERS_GO_ELSEWHERE', { account: labelAccount(activeAccount) }));
  }
}
