export interface PriceRange {
  minValue: number;
  maxValue: number;
}

/**
 * Extends the market's price range to include nearby prices. Leaves out those that would take more
 * than half of the chart's height and flatten the bars.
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
