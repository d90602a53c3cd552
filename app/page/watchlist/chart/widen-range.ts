export interface PriceRange {
  minValue: number;
  maxValue: number;
}

/**
 * Makes room on the chart for prices near those of the market, which keeps at least half of the
 * height: farther ones would press its bars flat.
 */
export function widenRange(market: PriceRange, prices: readonly number[]): PriceRange {
  const most = 2 * (market.maxValue - market.minValue);
  const distanceOf = (price: number) => Math.max(market.minValue - price, price - market.maxValue);
  let { minValue, maxValue } = market;
  for (const price of prices.toSorted((a, b) => distanceOf(a) - distanceOf(b))) {
    const [low, high] = [Math.min(minValue, price), Math.max(maxValue, price)];
    if (high - low <= most) [minValue, maxValue] = [low, high];
  }
  return { minValue, maxValue };
}
