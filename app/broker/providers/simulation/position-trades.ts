import { createBaseline, followAddition } from './daily-baseline';
import { removeFloatError } from '../../../shared/numbers';
import { roundQuantity } from './figures';
import { dateOf, type SimulationPosition } from './state';

interface Trade {
  /** Negative for a sale. */
  quantity: number;
  price: number;
  /** When it filled. */
  time: string;
}

interface TradeResult {
  /** Null when the position is closed. */
  position: SimulationPosition | null;
  /**
   * The P&L of the closed shares, `realized` from their average cost, `dailyRealized` from the
   * daily baseline.
   */
  realized: number;
  dailyRealized: number;
}

/** Applies a trade to a position. It may add to it, reduce it, close it or reverse it. */
export function tradePosition(
  position: SimulationPosition,
  { quantity, price, time }: Trade,
): TradeResult {
  const date = dateOf(time);
  const held = position.quantity;
  const left = roundQuantity(held + quantity);
  if (held === 0 || Math.sign(held) === Math.sign(quantity)) {
    const size = Math.abs(quantity);
    const cost = position.averageCost * Math.abs(held) + price * size;
    const grown: SimulationPosition = {
      ...position,
      ...followAddition(position, held, { quantity: size, price, date }),
      quantity: left,
      averageCost: removeFloatError(cost / Math.abs(left)),
      openTime: position.openTime ?? time,
    };
    return { position: grown, realized: 0, dailyRealized: 0 };
  }

  const closed = Math.sign(held) * Math.min(Math.abs(held), Math.abs(quantity));
  const baseline = position.dailyBaselinePrice;
  const result = {
    realized: (price - position.averageCost) * closed,
    dailyRealized: baseline === null ? 0 : (price - baseline) * closed,
  };
  if (left === 0) return { ...result, position: null };
  if (Math.sign(left) === Math.sign(held))
    return { ...result, position: { ...position, quantity: left } };
  // More was traded than held, so the rest is a new position in the opposite direction.
  const reversed = {
    ...position,
    ...createBaseline(price, date, 'trade_flip'),
    quantity: left,
    averageCost: price,
    openTime: time,
  };
  return { ...result, position: reversed };
}
