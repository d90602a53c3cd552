import { hashToNumber } from '../../shared/hash-text';
import type { MarketBar } from '../../shared/market-bars';

function round(price: number): number {
  return Number(price.toFixed(4));
}

/**
 * Generates bars that are always the same for a symbol: waves around a base price between 20 and
 * 269, which depends on the symbol.
 */
export function createSimulatedBars(symbol: string): (index: number, time: number) => MarketBar {
  const hash = hashToNumber(symbol);
  const priceAt = (index: number) => {
    const wave = Math.sin((index + (hash % 97)) / 7) * 1.8;
    const drift = Math.cos((index + (hash % 53)) / 19) * 0.7;
    return Math.max(0.5, 20 + (hash % 250) + wave + drift);
  };
  return (index, time) => {
    const open = priceAt(index);
    const close = priceAt(index + 1);
    return {
      date: new Date(time).toISOString(),
      open: round(open),
      high: round(Math.max(open, close) + 0.12 + (index % 5) * 0.03),
      low: round(Math.min(open, close) - 0.12 - (index % 3) * 0.02),
      close: round(close),
      volume: 1000 + (hash % 8000) + (index % 40) * 125,
    };
  };
}
