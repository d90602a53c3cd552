import type { AiWatchItem, MarketRow } from '../types';
import { rankBy } from './rows';

const MAX_ITEMS = 5;

/** The round price that a trader would name for this level. */
function roundLevel(price: number): number {
  if (price >= 200) return Math.round(price / 5) * 5;
  return price >= 50 ? Math.round(price) : Math.round(price * 10) / 10;
}

/** Each symbol appears once, with the first insight that applies to it. */
export function buildAiWatchList(rows: MarketRow[]): AiWatchItem[] {
  const items: AiWatchItem[] = [];
  function add(row: MarketRow | undefined, insight: string, severity: AiWatchItem['severity']) {
    if (!row || items.length >= MAX_ITEMS || items.some(({ symbol }) => symbol === row.symbol)) {
      return;
    }
    items.push({ symbol: row.symbol, insight, severity });
  }

  // A row without a 52-week high has no resistance to name.
  const rising = rows.filter((row) => row.changePercent >= 0 && row.fiftyTwoWeekHigh > 0);
  const [nearHigh] = rankBy(rising, (row) => row.distanceFromHigh);
  if (nearHigh) {
    add(nearHigh, `Approaching resistance near $${roundLevel(nearHigh.fiftyTwoWeekHigh)}`, 'info');
  }

  const [hottest] = rankBy(rows, (row) => row.rsi);
  if (hottest && hottest.rsi >= 68) add(hottest, 'Becoming extremely extended', 'caution');

  add(rankBy(rows, (row) => row.volumeRatio)[0], 'Unusual buying pressure detected', 'positive');
  add(rankBy(rows, (row) => row.momentum)[0], 'Momentum accelerating', 'positive');

  const [weakest] = rankBy(rows, (row) => -row.changePercent);
  const isOversold = weakest && weakest.rsi <= 35;
  add(weakest, isOversold ? 'Testing support, oversold' : 'Pulling back from highs', 'caution');

  for (const row of rankBy(rows, (row) => row.opportunityScore)) {
    add(row, 'On the radar — strong setup', 'info');
  }
  return items;
}
