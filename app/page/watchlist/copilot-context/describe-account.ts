import type { BrokerOrder } from '../../../shared/broker-records';
import { isSameSymbol } from '../../../shared/symbols';
import type { BrokerState } from '../desk/states';
import type { WatchlistCopilotContext } from './types';

export function describeAccount({
  account,
  accountError,
}: Pick<BrokerState, 'account' | 'accountError'>): WatchlistCopilotContext['portfolio'] {
  if (!account) return accountError ? { error: accountError } : null;
  return {
    broker: account.broker,
    brokerLabel: account.brokerLabel,
    tradingMode: account.tradingMode,
    paper: account.paper,
    accountId: account.accountId,
    baseCurrency: account.baseCurrency,
    netLiquidation: account.netLiquidation,
    priorDayNetLiquidation: account.priorDayNetLiquidation,
    buyingPower: account.buyingPower,
    cashBalance: account.cashBalance,
    availableFunds: account.availableFunds,
    excessLiquidity: account.excessLiquidity,
    realizedPnL: account.realizedPnL,
    unrealizedPnL: account.unrealizedPnL,
    dailyPnL: account.dailyPnL,
    dailyRealizedPnL: account.dailyRealizedPnL,
    dailyUnrealizedPnL: account.dailyUnrealizedPnL,
    error: accountError,
  };
}

export function describePositions(
  { account }: Pick<BrokerState, 'account'>,
  selectedSymbol: string | null,
): WatchlistCopilotContext['positions'] {
  return (account?.positions ?? []).map((held) => ({
    symbol: held.symbol,
    ...(held.instrument && { instrument: held.instrument }),
    quantity: held.position,
    marketPrice: held.marketPrice,
    marketValue: held.marketValue,
    averageCost: held.averageCost,
    unrealizedPnL: held.unrealizedPnL,
    realizedPnL: held.realizedPnL,
    account: held.account,
    openTime: held.openTime,
    selected: isSameSymbol(held.symbol, selectedSymbol ?? ''),
  }));
}

export function describeOrder(
  order: BrokerOrder,
): WatchlistCopilotContext['orders']['active'][number] {
  return {
    orderId: order.orderId,
    symbol: order.symbol,
    ...(order.instrument && { instrument: order.instrument }),
    action: order.action,
    orderType: order.orderType,
    ...(order.notional ? { notional: order.notional } : { quantity: order.totalQuantity }),
    limitPrice: order.lmtPrice,
    stopPrice: order.auxPrice,
    status: order.status,
    filled: order.filled,
    remaining: order.remaining,
    tif: order.tif,
    outsideRth: order.outsideRth,
    orderTime: order.orderTime,
    execTime: order.execTime,
  };
}
