/*
 * Turns the strategy context into findings on the broker account: whether its figures have
 * arrived, whether it can buy, what it already holds and which orders are open. Without a context
 * it yields a single blocker and ends, because the later steps read the account directly. Those
 * later steps don't exclude each other, so one report can carry several of them.
 */
import type { StrategyContext } from '../../../shared/strategy-context';
import { moneyText } from '../money-text';
import { blocker, countOf, info, pass, warning, type CheckList } from './checks';

/** Whether the broker has reported the account, and therefore its positions. */
export function isAccountKnown({
  netLiquidation,
  buyingPower,
  availableFunds,
  cashBalance,
}: Partial<StrategyContext['account']>): boolean {
  // One finite figure is enough. Number.isFinite doesn't convert its argument, so null, undefined
  // and NaN count as missing while a balance of 0 counts as reported.
  return [netLiquidation, buyingPower, availableFunds, cashBalance].some(Number.isFinite);
}

export const brokerChecks: CheckList = function* ({ context }) {
  if (!context) {
    yield blocker(
      'broker-no-context',
      'Open the strategy from the Watch List so broker, symbol, market data, and account checks can run.',
      'Select a symbol in the Watch List before enabling LIVE.',
    );
    return;
  }
  const { account, symbol, position, openOrders } = context;
  const { netLiquidation, buyingPower, dailyPnL } = account;
  const money = (amount: number | null) => moneyText(amount, account.baseCurrency);

  if (isAccountKnown(account)) {
    yield pass(
      'broker-account-ready',
      'Account snapshot loaded',
      `Buying power: ${money(buyingPower)}. Net liquidation: ${money(netLiquidation)}.`,
    );
  } else {
    yield blocker(
      'broker-account-unavailable',
      'Buying power, cash, and account equity are missing, so live order capacity cannot be verified.',
      'Reconnect IB Gateway or refresh the account panels.',
    );
  }
  // The null test matters because null <= 0 is true in JavaScript. Without it, an account that
  // isn't reported yet would also be said to have no buying power.
  if (buyingPower !== null && buyingPower <= 0) {
    yield blocker(
      'broker-no-buying-power',
      'The account does not currently have buying power for new live orders.',
      'Reduce exposure, fund the account, or use Alert/Manual mode.',
    );
  }
  if (position) {
    yield warning(
      'broker-existing-position',
      'Existing position in this symbol',
      `The account already holds ${position.position} ${symbol}. A live strategy may add to or close this exposure.`,
      'Confirm the strategy logic accounts for the existing position.',
    );
  }
  if (openOrders && openOrders.length > 0) {
    yield warning(
      'broker-open-orders',
      'Open orders already exist',
      `${countOf(openOrders.length, 'open order')} detected for ${symbol}.`,
      'Cancel or review existing orders before enabling LIVE.',
    );
  }
  // A result of exactly 0 is shown too; a plain truthiness test would hide it.
  if (Number.isFinite(dailyPnL)) {
    yield info('broker-daily-pnl', 'Daily P&L visible', `Current daily P&L: ${money(dailyPnL)}.`);
  }
};
