import type { MarketPriceEvent } from '../../../shared/live-bars';
import { canonicalSymbol } from '../../../shared/symbols';
import { followMarket } from './daily-baseline';
import { dateOf, type SimulationLastPrice, type SimulationState } from './state';

export function getLastPrice(state: SimulationState, symbol: string): number | null {
  return state.lastPrices[canonicalSymbol(symbol)]?.price ?? null;
}

/** The last streamed price, unless it is from an earlier ET day: no order may fill at a stale one. */
export function getTradablePrice(
  state: SimulationState,
  symbol: string,
  time: string,
): number | null {
  const last = state.lastPrices[canonicalSymbol(symbol)];
  if (!last || last.dataMode === 'context') return null;
  return dateOf(last.updatedAt) < dateOf(time) ? null : last.price;
}

/** Returns the previous close received with the last price, if that price is from the given day. */
export function getPreviousClose(
  state: SimulationState,
  symbol: string,
  date: string,
): number | null {
  const last = state.lastPrices[canonicalSymbol(symbol)];
  return last && dateOf(last.updatedAt) === date ? last.previousClose : null;
}

/** Stores a price that the page knew when no stream had sent one. */
export function takeContextPrice(
  state: SimulationState,
  symbol: string,
  { price, previousClose }: Pick<SimulationLastPrice, 'price' | 'previousClose'>,
  time: string,
): void {
  state.lastPrices[canonicalSymbol(symbol)] = {
    price,
    previousClose,
    provider: 'watchlist_context',
    dataMode: 'context',
    updatedAt: time,
  };
}

/** Stores a market price. Returns whether it gave the position a new daily baseline. */
export function takeMarketPrice(
  state: SimulationState,
  { symbol, price, timestamp, provider, dataMode, ...event }: MarketPriceEvent,
): boolean {
  const date = dateOf(timestamp);
  const previousClose =
    event.previousClose !== null && event.previousClose > 0
      ? event.previousClose
      : getPreviousClose(state, symbol, date);
  const key = canonicalSymbol(symbol);
  state.lastPrices[key] = { price, previousClose, provider, dataMode, updatedAt: timestamp };

  const position = state.positions[key];
  const baseline = position && followMarket(position, { price, previousClose, date });
  if (baseline) state.positions[key] = { ...position, ...baseline };
  return Boolean(baseline);
}
