import { canonicalSymbol } from '../../../shared/symbols';
import { correctBaselineDate } from './daily-baseline';
import { tradePosition } from './position-trades';
import { dateOf, type SimulationState } from './state';

/**
 * Moves the positions and prices of a stored account to their canonical keys, in place. Older
 * accounts may hold a share class under two spellings; those positions are netted.
 */
export function rekeyBySymbol(state: SimulationState): SimulationState {
  const { positions, lastPrices, updatedAt } = state;
  for (const [symbol, position] of Object.entries(positions)) {
    const key = canonicalSymbol(symbol);
    if (key === symbol) continue;
    const { quantity, averageCost: price } = position;
    const trade = { quantity, price, time: updatedAt };
    const merged = positions[key] ? tradePosition(positions[key], trade).position : position;
    delete positions[symbol];
    if (merged) positions[key] = merged;
    else delete positions[key];
  }
  for (const [key, position] of Object.entries(positions)) {
    positions[key] = correctBaselineDate(position, dateOf(updatedAt));
  }
  for (const [symbol, last] of Object.entries(lastPrices)) {
    const key = canonicalSymbol(symbol);
    if (key === symbol) continue;
    delete lastPrices[symbol];
    if (last.updatedAt > (lastPrices[key]?.updatedAt ?? '')) lastPrices[key] = last;
  }
  return state;
}
