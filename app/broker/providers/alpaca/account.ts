import type { AccountSnapshot, BrokerMeta, BrokerPosition } from '../../../shared/broker-records';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import type { AlpacaAccount, AlpacaPosition } from './records';

function convertPosition(position: AlpacaPosition, account: string): BrokerPosition {
  const quantity = toFiniteNumberOrNull(position.qty) ?? 0;
  return {
    symbol: position.symbol.toUpperCase(),
    position: position.side === 'short' ? -Math.abs(quantity) : quantity,
    marketPrice: toFiniteNumberOrNull(position.current_price),
    marketValue: toFiniteNumberOrNull(position.market_value),
    averageCost: toFiniteNumberOrNull(position.avg_entry_price),
    unrealizedPnL: toFiniteNumberOrNull(position.unrealized_pl),
    realizedPnL: null,
    account,
    openTime: null,
    assetClass: position.asset_class ?? null,
    exchange: position.exchange ?? null,
  };
}

export function convertAccount(
  account: AlpacaAccount,
  alpacaPositions: AlpacaPosition[],
  meta: BrokerMeta,
): AccountSnapshot {
  const accountId = account.account_number ?? account.id;
  const positions = alpacaPositions.map((position) => convertPosition(position, accountId));
  const equity = toFiniteNumberOrNull(account.equity ?? account.portfolio_value);
  const lastEquity = toFiniteNumberOrNull(account.last_equity);
  const buyingPower = toFiniteNumberOrNull(account.buying_power);
  return {
    success: true,
    positions,
    count: positions.length,
    netLiquidation: equity,
    priorDayNetLiquidation: lastEquity,
    baseCurrency: account.currency ?? 'USD',
    buyingPower,
    cashBalance: toFiniteNumberOrNull(account.cash),
    realizedPnL: null,
    unrealizedPnL: positions.reduce((sum, { unrealizedPnL }) => sum + (unrealizedPnL ?? 0), 0),
    availableFunds: buyingPower,
    excessLiquidity: buyingPower,
    dailyPnL: equity === null || lastEquity === null ? null : equity - lastEquity,
    dailyRealizedPnL: null,
    dailyUnrealizedPnL: toFiniteNumberOrNull(account.unrealized_intraday_pl),
    accountId,
    ...meta,
  };
}
