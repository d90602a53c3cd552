import { isBearishSignal } from '../../../../shared/scanner';
import type { AiWatchItem, MarketRow } from '../types';
import { HEAVY_VOLUME_RATIO, hasNewYearHigh, rankBy, STRONG_SCORE } from './rows';

const MAX_ITEMS = 5;

/** A 52-week high farther away is no resistance yet. */
const MAX_RESISTANCE_PERCENT = 5;

/** A stock farther below its 52-week high has left its highs long ago. */
const MAX_PULLBACK_PERCENT = 10;

/** Rounds the level as traders quote it. */
function roundLevel(price: number): number {
  if (price >= 200) return Math.round(price / 5) * 5;
  return price >= 50 ? Math.round(price) : Math.round(price * 10) / 10;
}

/** At $241, a 52-week high of $242 is no resistance near $240. */
function describeResistance({ fiftyTwoWeekHigh, price }: MarketRow): string {
  const level = roundLevel(fiftyTwoWeekHigh);
  return `Approaching resistance near $${level > price ? level : fiftyTwoWeekHigh.toFixed(2)}`;
}

const isBelowResistance = (row: MarketRow) =>
  row.fiftyTwoWeekHigh > 0 &&
  row.distanceFromHigh >= -MAX_RESISTANCE_PERCENT &&
  !hasNewYearHigh(row);

function describeFall({ rsi, distanceFromHigh }: MarketRow): string {
  if (rsi <= 35) return 'Testing support, oversold';
  return distanceFromHigh >= -MAX_PULLBACK_PERCENT ? 'Pulling back from highs' : 'Under pressure';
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

  const rising = rows.filter((row) => row.changePercent > 0 && !isBearishSignal(row));
  const [nearHigh] = rankBy(rising.filter(isBelowResistance), (row) => row.distanceFromHigh);
  if (nearHigh) add(nearHigh, describeResistance(nearHigh), 'info');

  const [hottest] = rankBy(rising, (row) => row.rsi);
  if (hottest && hottest.rsi >= 68) add(hottest, 'Becoming extremely extended', 'caution');

  const [busiest] = rankBy(rising, (row) => row.volumeRatio);
  if (busiest && busiest.volumeRatio >= HEAVY_VOLUME_RATIO) {
    add(busiest, 'Unusual buying pressure detected', 'positive');
  }
  const [fastest] = rankBy(rising, (row) => row.momentum);
  if (fastest && fastest.momentum > 0) add(fastest, 'Momentum accelerating', 'positive');

  const [weakest] = rankBy(rows, (row) => -row.changePercent);
  if (weakest && weakest.changePercent < 0) add(weakest, describeFall(weakest), 'caution');

  const strong = rising.filter((row) => row.opportunityScore >= STRONG_SCORE);
  for (const row of rankBy(strong, (one) => one.opportunityScore)) {
    add(row, 'On the radar — strong setup', 'info');
  }
  return items;
}
