/** Finds a split by what it does to a position, and applies it to the ledger. */
import { findPositionSplit, toSplitRatio } from '../shared/split-ratio';
import { countAll, toWholeShares } from './balance';
import type { Ledger } from './ledger';

/** The smallest change of the average cost that must come from a split, if nothing was bought. */
const MIN_SPLIT = 1.4;

/** Brokers round the average cost, so what is computed for shares that cost nothing may be a trace above or below 0. */
const MIN_COST = 0.01;

/** The fill that opened a position may have come after the last reading. */
export const findCost = ({ averageCost, opening }: Ledger) =>
  averageCost ?? Object.values(opening.strategies)[0]?.price ?? 0;

/**
 * Returns the factor by which a split has multiplied the shares, or 1. Sales leave the average cost as
 * it is, and purchases bring more shares than a split that would change it as much.
 */
export function findSplit(
  ledger: Ledger,
  averageCost: number | null,
  shares: number,
  isCostCurrent: boolean,
): number {
  const held = countAll(ledger.opening);
  const earlierCost = findCost(ledger);
  // A position that others had hidden, or that has turned around, comes from orders.
  if (!earlierCost || averageCost === null || averageCost < MIN_COST || held * shares <= 0)
    return 1;
  const factor = toSplitRatio(earlierCost / averageCost);
  const isPartlySold =
    isCostCurrent &&
    Math.max(factor, 1 / factor) >= MIN_SPLIT &&
    Math.abs(shares) < Math.abs(held * factor) + 1;
  if (isPartlySold) return factor;
  return findPositionSplit(
    { quantity: held, averageCost: earlierCost },
    { quantity: shares, averageCost },
  );
}

function mapValues<Value>(record: Record<string, Value>, change: (value: Value) => Value) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}

export function split(ledger: Ledger, factor: number): Ledger {
  const toPrice = (price: number | null) => price && price / factor;
  const strategies = mapValues(ledger.opening.strategies, (own) => ({
    ...own,
    shares: toWholeShares(own.shares * factor),
    price: toPrice(own.price),
  }));
  const user = countAll(ledger.opening) * factor - countAll({ strategies, user: 0 });
  return {
    ...ledger,
    averageCost: toPrice(ledger.averageCost),
    openingCost: toPrice(ledger.openingCost ?? null),
    opening: { strategies, user },
    resting: ledger.resting.map((order) => ({
      ...order,
      shares: order.shares * factor,
      price: toPrice(order.price),
    })),
    positions: mapValues(ledger.positions, (position) => ({
      ...position,
      stop_loss: toPrice(position.stop_loss),
      take_profit: toPrice(position.take_profit),
    })),
  };
}
