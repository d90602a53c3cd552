import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { isFigure, roundHalfAwayFromZero } from '../../foundation/format';
import { strategySignalSource, type OrderPrefill } from '../../trading';

/** Converts an approved signal to a prefill of the order ticket, with exits in percent. */
export function buildOrderPrefill(signal: StrategySignal): OrderPrefill {
  const { kind, price } = signal;
  const side = signal.side === 'sell' ? 'sell' : 'buy';
  const profitDirection = side === 'buy' ? 1 : -1;

  /** Null if the level is on the wrong side of the price. */
  function percentTo(level: number | null, direction: number): number | null {
    if (kind !== 'entry' || !isFigure(level) || !isFigure(price) || price <= 0) return null;
    const percent = roundHalfAwayFromZero(((direction * (level - price)) / price) * 100);
    return percent > 0 ? percent : null;
  }

  return {
    symbol: signal.symbol ?? '',
    side,
    orderType: 'market',
    quantity: signal.quantity,
    limitPrice: price,
    takeProfitPercent: percentTo(signal.takeProfit, profitDirection),
    stopLossPercent: percentTo(signal.stopLoss, -profitDirection),
    source: strategySignalSource,
    strategySignalId: signal.id,
    strategyId: signal.strategyId,
    kind,
  };
}
