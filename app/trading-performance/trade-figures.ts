import type { DayTotals, TradeRecord } from '../shared/trading-performance';

const HALF_CENT = 0.005;

/**
 * Same rule as the Daily Trades panel: a trade whose realized P&L is 0, or only its own commission
 * (which the simulation deducts from every fill), opens a position, whatever its side.
 */
export function isClosing({ realizedPnl, commission }: TradeRecord): boolean {
  return Math.abs(realizedPnl) >= HALF_CENT && Math.abs(realizedPnl - commission) >= HALF_CENT;
}

/** 0 if the divisor is 0. */
export function ratio(amount: number, by: number): number {
  return by === 0 ? 0 : amount / by;
}

/**
 * The figures that both reports contain. Totals include all trades; rates and averages only closing
 * ones.
 */
export function measureTrades(trades: readonly TradeRecord[]) {
  let [buys, volume, commissions, profit, loss] = [0, 0, 0, 0, 0];
  let [closing, winning, losing] = [0, 0, 0];
  let [realized, best, worst] = [0, -Infinity, Infinity];
  for (const trade of trades) {
    const { realizedPnl } = trade;
    if (trade.side === 'BUY') buys += 1;
    volume += trade.absQuantity;
    commissions += trade.commission;
    realized += realizedPnl;
    if (realizedPnl > 0) profit += realizedPnl;
    else loss -= realizedPnl;
    if (!isClosing(trade)) continue;
    closing += 1;
    if (realizedPnl > 0) winning += 1;
    if (realizedPnl < 0) losing += 1;
    best = Math.max(best, realizedPnl);
    worst = Math.min(worst, realizedPnl);
  }
  return {
    totals: {
      totalExecutions: trades.length,
      buyExecutions: buys,
      sellExecutions: trades.length - buys,
      totalVolume: volume,
      commissions,
      realizedPnl: realized,
      netPnl: realized,
      grossProfit: profit,
      grossLoss: loss,
      winningTrades: winning,
      losingTrades: losing,
      winRate: ratio(winning, closing) * 100,
      avgTradePnl: ratio(realized, closing),
    } satisfies DayTotals,
    closingTrades: closing,
    bestTrade: closing ? best : 0,
    worstTrade: closing ? worst : 0,
  };
}
