/*
 * Describes the account, its positions, the day's trades and the orders for the context. Account
 * and position figures are computed again from live prices, because the broker's report can be
 * older than the prices on the screen. Computed amounts are rounded to cents, while most reported
 * figures pass unchanged. The functions only read from the desk or their argument, and can be
 * called in any order.
 */
import type { BrokerOrder } from '../../../shared/broker-records';
import { dollarRateOf } from '../../../shared/dollar-rate';
import { etTimeOf } from '../../../shared/market-time';
import { isSameSymbol } from '../../../shared/symbols';
import { computeAccountFigures, computePositionFigures, groupExecutions } from '../../trading';
import { getPositionPrices } from '../broker/position-prices';
import type { Desk } from '../desk/desk';
import type { BrokerState } from '../desk/states';
import { tidy, toCents } from './tidy';

/** Returns the figures of the account tile. */
export function describeAccount(desk: Desk) {
  const { account, accountError } = desk.broker.get();
  // Without an account, an error is still passed on; null means that there is neither.
  if (!account) return accountError ? { error: accountError.text } : null;
  // Replaces the totals that move with prices. Figures such as buying power and cash below remain
  // those of the last report.
  const live = computeAccountFigures(account, getPositionPrices(desk).marketPricesBySymbol);
  return {
    broker: account.broker,
    brokerLabel: account.brokerLabel,
    tradingMode: account.tradingMode,
    paper: account.paper,
    accountId: account.accountId,
    baseCurrency: account.baseCurrency,
    dollarRate: dollarRateOf(account),
    netLiquidation: toCents(live.netLiquidation),
    priorDayNetLiquidation: account.priorDayNetLiquidation,
    buyingPower: account.buyingPower,
    cashBalance: account.cashBalance,
    availableFunds: account.availableFunds,
    excessLiquidity: account.excessLiquidity,
    realizedPnL: account.realizedPnL,
    unrealizedPnL: toCents(live.unrealizedPnL),
    dailyPnL: toCents(live.dailyPnL),
    dailyRealizedPnL: account.dailyRealizedPnL,
    dailyUnrealizedPnL: toCents(live.dailyUnrealizedPnL),
    error: accountError?.text ?? null,
  };
}

/** Returns the figures that the position cards show. */
export function describePositions(desk: Desk) {
  // Trades are needed too: shares bought today count from their purchase price, not from the
  // previous close.
  const { account, trades } = desk.broker.get();
  const { selectedSymbol } = desk.list.get();
  const { marketPricesBySymbol, previousClosesBySymbol } = getPositionPrices(desk);
  return (account?.positions ?? []).map((held) => {
    // The price maps are looked up in this form, while the output keeps the broker's spelling.
    const symbol = held.symbol.trim().toUpperCase();
    // The rows show US shares, and a foreign listing can have the same symbol.
    const livePrice = held.instrument ? undefined : marketPricesBySymbol[symbol];
    // The previous close of the watchlist takes precedence over the broker's. Fills are null, not
    // an empty list, while the trades are unknown.
    const { marketValue, unrealized, daily } = computePositionFigures(held, {
      livePrice,
      previousClose: previousClosesBySymbol[symbol] ?? held.previousClose ?? null,
      fills: trades?.executions ?? null,
    });
    // A position without a live price keeps the broker's. `instrument` is added only if the
    // position has one, so its absence marks a plain listing.
    return {
      symbol: held.symbol,
      ...(held.instrument && { instrument: held.instrument }),
      quantity: held.position,
      marketPrice: livePrice ?? held.marketPrice,
      marketValue: toCents(marketValue),
      averageCost: held.averageCost,
      unrealizedPnL: toCents(unrealized.amount),
      realizedPnL: held.realizedPnL,
      dailyPnL: toCents(daily.amount),
      dailyPnLPercent: toCents(daily.percent),
      account: held.account,
      openTime: held.openTime,
      selected: isSameSymbol(held.symbol, selectedSymbol ?? ''),
    };
  });
}

/** Returns the rows of the daily trades, oldest first, one an order. Null while unknown. */
export function describeTrades({ trades }: Pick<BrokerState, 'trades'>) {
  // Null says that the trades are unknown; an empty list says that there were none.
  if (!trades) return null;
  // Fills of 4 and 6 shares from one order give one row of 10. The average price only loses
  // floating-point noise and isn't cut to cents, so 190.016 stays as it is.
  return groupExecutions(trades.executions).map((order) => ({
    timeEt: etTimeOf(order.time),
    symbol: order.symbol,
    ...(order.instrument && { instrument: order.instrument }),
    action: order.action,
    quantity: order.quantity,
    avgPrice: tidy(order.avgPrice) ?? 0,
    commission: order.commission,
    realizedPnL: toCents(order.realizedPnL),
  }));
}

/**
 * Gives either `notional` or `quantity`: an order by amount has the first, and one whose notional
 * is missing or 0 has the second. The broker's `lmtPrice` and `auxPrice` become the limit and stop
 * price.
 */
export function describeOrder(order: BrokerOrder) {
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
