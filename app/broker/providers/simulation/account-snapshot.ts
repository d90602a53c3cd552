import type { BrokerPosition } from '../../../shared/broker-records';
import { isSameSymbol } from '../../../shared/symbols';
import { beginDay } from './daily-baseline';
import { roundMoney, roundPrice } from './figures';
import { getLastPrice, getPreviousClose } from './prices';
import { dateOf, type SimulationContext, type SimulationState } from './state';

/** Returns when a symbol's position was last replaced or removed by hand. */
function findLastEntry({ events }: SimulationState, symbol: string): string | null {
  const entry = events.findLast((event) => {
    if (!('symbols' in event)) return false;
    const changed = 'removedSymbols' in event ? event.removedSymbols : event.symbols;
    return changed.some((one) => isSameSymbol(one, symbol));
  });
  return entry?.timestamp ?? null;
}

export function takeSnapshot(state: SimulationState, { settings, time }: SimulationContext) {
  const today = dateOf(time);
  let value = 0;
  let unrealized = 0;
  let dailyUnrealized = 0;
  const positions = Object.values(state.positions).map((position): BrokerPosition => {
    const { symbol, quantity, averageCost } = position;
    const mark = getLastPrice(state, symbol) ?? averageCost;
    const gain = (mark - averageCost) * quantity;
    const { dailyBaselinePrice: baseline } = beginDay(position, mark, today);
    const daily = baseline && (mark - baseline) * quantity;
    const previousClose = getPreviousClose(state, symbol, today);
    value += quantity * mark;
    unrealized += gain;
    dailyUnrealized += daily ?? 0;
    return {
      symbol,
      position: quantity,
      marketPrice: mark,
      marketValue: roundMoney(quantity * mark),
      averageCost: roundPrice(averageCost),
      previousClose: previousClose === null ? null : roundPrice(previousClose),
      dailyPnL: daily && roundMoney(daily),
      dailyPnLPercent: baseline && roundPrice((mark / baseline - 1) * Math.sign(quantity) * 100),
      unrealizedPnL: roundMoney(gain),
      realizedPnL: position.realizedPnL,
      account: state.accountId,
      openTime: position.openTime,
      enteredAt: findLastEntry(state, symbol),
    };
  });

  const dailyRealized = state.executions
    .filter(({ execTime }) => dateOf(execTime) === today)
    .reduce((sum, { dailyRealizedPnL }) => sum + dailyRealizedPnL, 0);
  const equity = roundMoney(state.cash + value);
  const dailyPnL = roundMoney(dailyRealized + dailyUnrealized);
  const buyingPower = roundMoney(Math.max(0, equity * settings.buyingPowerMultiplier));
  return {
    success: true as const,
    positions,
    count: positions.length,
    netLiquidation: equity,
    priorDayNetLiquidation: roundMoney(equity - dailyPnL),
    baseCurrency: 'USD',
    buyingPower,
    cashBalance: state.cash,
    realizedPnL: state.realizedPnL,
    unrealizedPnL: roundMoney(unrealized),
    availableFunds: buyingPower,
    excessLiquidity: buyingPower,
    dailyPnL,
    dailyRealizedPnL: roundMoney(dailyRealized),
    dailyUnrealizedPnL: roundMoney(dailyUnrealized),
    accountId: state.accountId,
  };
}
