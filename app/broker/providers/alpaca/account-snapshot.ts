import type { BrokerPosition } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { describeAsset } from './instruments';
import type { AlpacaAccount, AlpacaPosition } from './records';

function convertPosition(position: AlpacaPosition, account: string): BrokerPosition {
  const quantity = toFiniteNumberOrNull(position.qty) ?? 0;
  const asset = describeAsset(position.symbol);
  return {
    ...asset,
    position: position.side === 'short' ? -Math.abs(quantity) : quantity,
    marketPrice: toFiniteNumberOrNull(position.current_price),
    marketValue: toFiniteNumberOrNull(position.market_value),
    averageCost: toFiniteNumberOrNull(position.avg_entry_price),
    unrealizedPnL: toFiniteNumberOrNull(position.unrealized_pl),
    realizedPnL: null,
    account,
    openTime: null,
    ...(asset.instrument && { dailyPnL: toFiniteNumberOrNull(position.unrealized_intraday_pl) }),
    assetClass: position.asset_class ?? null,
    exchange: position.exchange ?? null,
  };
}

export const readAccountNumber = ({ account_number: number, id }: AlpacaAccount) => number ?? id;

export function convertAccount(account: AlpacaAccount, alpacaPositions: AlpacaPosition[]) {
  const accountId = readAccountNumber(account);
  const positions = alpacaPositions.map((position) => convertPosition(position, accountId));
  const equity = toFiniteNumberOrNull(account.equity ?? account.portfolio_value);
  const lastEquity = toFiniteNumberOrNull(account.last_equity);
  const adjustments = toFiniteNumberOrNull(account.intraday_adjustments);
  // Without the day's deposits and withdrawals, a deposit would count as profit.
  const isDayKnown = equity !== null && lastEquity !== null && adjustments !== null;
  const isBlocked =
    account.trading_blocked || account.account_blocked || account.trade_suspended_by_user;
  const buyingPower = toFiniteNumberOrNull(account.buying_power);
  return {
    success: true as const,
    positions,
    count: positions.length,
    netLiquidation: equity,
    priorDayNetLiquidation: isDayKnown ? lastEquity + adjustments : null,
    baseCurrency: account.currency ?? 'USD',
    buyingPower,
    cashBalance: toFiniteNumberOrNull(account.cash),
    realizedPnL: null,
    unrealizedPnL: positions.reduce((sum, { unrealizedPnL }) => sum + (unrealizedPnL ?? 0), 0),
    availableFunds: buyingPower,
    excessLiquidity: buyingPower,
    dailyPnL: isDayKnown ? equity - lastEquity - adjustments : null,
    dailyRealizedPnL: null,
    dailyUnrealizedPnL: toFiniteNumberOrNull(account.unrealized_intraday_pl),
    accountId,
    ...(isBlocked && { tradingBlock: codedText('ALPACA_ACCOUNT_BLOCKED') }),
  };
}
