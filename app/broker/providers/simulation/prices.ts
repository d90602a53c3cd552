import type { MarketPriceEvent } from '../../../shared/live-bars';
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { followMarket } from './daily-baseline';
import { dateOf, type SimulationPosition, type SimulationState } from './state';

export function getLastPrice(state: SimulationState, symbol: string): number | null {
  return state.lastPrices[symbol]?.price ?? null;
}

/** What an order without a price of its own is judged by: the market, else what its caller saw. */
export function getReferencePrice(
  state: SimulationState,
  symbol: string,
  { capturedPrice, referencePrice }: ManualOrderPayload,
): number | null {
  return getLastPrice(state, symbol) ?? capturedPrice ?? referencePrice;
}

/** What a share of the position is worth. Until the market tells, it is worth what it cost. */
export function getMarkPrice(
  state: SimulationState,
  { symbol, averageCost }: SimulationPosition,
): number {
  return getLastPrice(state, symbol) ?? averageCost;
}

/** The close before the given day, as far as the last price of that same day told it. */
export function getPreviousClose(
  state: SimulationState,
  symbol: string,
  date: string,
): number | null {
  const last = state.lastPrices[symbol];
  return last && dateOf(last.updatedAt) === date ? last.previousClose : null;
}

/** Answers whether the price began a new day for the position in its symbol. */
export function takeMarketPrice(
  state: SimulationState,
  { symbol, price, timestamp, provider, dataMode, ...event }: MarketPriceEvent,
): boolean {
  const date = dateOf(timestamp);
  const previousClose =
    event.previousClose !== null && event.previousClose > 0
      ? event.previousClose
      : getPreviousClose(state, symbol, date);
  state.lastPrices[symbol] = { price, previousClose, provider, dataMode, updatedAt: timestamp };

  const position = state.positions[symbol];
  const baseline = position && followMarket(position, { price, previousClose, date });
  if (baseline) state.positions[symbol] = { ...position, ...baseline };
  return Boolean(baseline);
}
