import { isBearishSignal } from '../../../../shared/scanner';
import type { AiWatchItem, MarketRow } from '../types';
import { favoursBuyer, rankBy } from './rows';

const MAX_ITEMS = 5;

/** Rounds the level as traders quote it. */
function roundLevel(price: number): number {
  if (price >= 200) return Math.round(price / 5) * 5;
  return price >= 50 ? Math.round(price) : Math.round(price * 10) / 10;
}

/**
 * Lists each symbol once, with the first insight that applies. Rows with a sell signal get only
 * warnings.
 */
export function buildAiWatchList(rows: MarketRow[]): AiWatchItem[] {
  const items: AiWatchItem[] = [];
  function add(row: MarketRow | undefined, insight: string, severity: AiWatchItem['severity']) {
    if (!row || items.length >= MAX_ITEMS || items.some(({ symbol }) => symbol === row.symbol)) {
      return;
    }
    items.push({ symbol: row.symbol, insight, severity });
  }

  const rising = rows.filter((row) => row.changePercent >= 0 && !isBearishSignal(row));
  // Without a 52-week high there is no resistance level.
  const [nearHigh] = rankBy(
    rising.filter((row) => row.fiftyTwoWeekHigh > 0),
    (row) => row.distanceFromHigh,
  );
  if (nearHigh) {
    add(nearHigh, `Approaching resistance near $${roundLevel(nearHigh.fiftyTwoWeekHigh)}`, 'info');
  }

  const [hottest] = rankBy(rows, (row) => row.rsi);
  if (hottest && hottest.rsi >= 68) add(hottest, 'Becoming extremely extended', 'caution');

  const [busiest] = rankBy(rising, (row) => row.volumeRatio);
  add(busiest, 'Unusual buying pressure detected', 'positive');
  const [fastest] = rankBy(rising, (row) => row.momentum);
  if (fastest && fastest.momentum > 0) add(fastest, 'Momentum accelerating', 'positive');

  const [weakest] = rankBy(rows, (row) => -row.changePercent);
  const isOversold = weakest && weakest.rsi <= 35;
  add(weakest, isOversold ? 'Testing support, oversold' : 'Pulling back from highs', 'caution');

  for (const row of rankBy(rows.filter(favoursBuyer), (row) => row.opportunityScore)) {
    add(row, 'On the radar — strong setup', 'info');
  }
  return items;
}
