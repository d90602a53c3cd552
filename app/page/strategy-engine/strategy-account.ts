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

/** The active account isn't the one that the order is meant for. */
export class OtherAccountError extends AppError {
  override name = 'OtherAccountError';

  constructor(readonly activeAccount: StrategyAccount | null) {
    const account = activeAccount?.brokerLabel ?? 'unknown';
    super(codedText('ORDERS_GO_ELSEWHERE', { account }));
  }
}
