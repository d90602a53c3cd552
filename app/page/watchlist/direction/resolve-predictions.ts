/** Resolves predictions by which target the price touches first. */
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, formatEtTimestamp } from '../../../shared/market-time';
import { tradingApi } from '../../foundation/api';
import { createLogger } from '../../foundation/logger';
import { readHistory } from '../bars/read-bars';
import { getMinuteBars } from '../chart-data/minute-bars';
import type { Desk, PriceSample } from '../desk/desk';
import type { PendingPrediction, ResolvedPrediction, StoredDirectionPrediction } from '../types';
import { putPrediction } from './prediction-store';

const logger = createLogger('WatchList');

/** The ids of the predictions whose bars are loading. */
const loading = new Set<string>();

/**
 * For a live price, `high` and `low` equal `price`. For a bar, `price` is its close.
 */
interface Point extends PriceSample {
  high: number;
  low: number;
}

export interface SeenPrices {
  samples: readonly PriceSample[];
  /** One-minute bars of the day; empty until they have loaded. */
  bars: readonly MarketBar[];
}

/**
 * Expects the path in time order. Reaching a target exactly counts: with a target of 100.5, a high
 * of 100.5 is a touch.
 */
function findFirstTouch(
  { upTargetPrice, downTargetPrice, referencePrice }: StoredDirectionPrediction,
  path: readonly Point[],
) {
  // Starts at the reference price, so the first bar after the prediction also has something to be
  // compared with.
  let previous = referencePrice;
  for (const { timestamp, price, high, low } of path) {
    const isUp = high >= upTargetPrice;
    const isDown = low <= downTargetPrice;
    // If a bar touches both targets, the direction of its close decides.
    if (isUp && (!isDown || price >= previous)) {
      // Reports the extreme of the bar, not the target: a high of 100.6 gives 100.6 for a target
      // of 100.5. The time of a bar is the time in its `date`.
      return { verdict: 'up_first', timestamp, price: high } as const;
    }
    if (isDown) return { verdict: 'down_first', timestamp, price: low } as const;
    previous = price;
  }
  return null;
}

/** Null while the prediction is pending. */
export function resolvePrediction(
  prediction: StoredDirectionPrediction,
  pending: PendingPrediction,
  { samples, bars }: SeenPrices,
  now: number,
): ResolvedPrediction | null {
  const { referencePrice: reference } = prediction;
  const createdAt = Date.parse(pending.createdAt);
  const expiresAt = Date.parse(pending.expiresAt);
  // Only points after the creation and up to the expiry count. A bar that began earlier is left
  // out whole, since its high or low may predate the prediction. A date that can't be parsed gives
  // NaN, fails both comparisons and drops out too.
  const seen = [
    ...samples.map((sample) => ({ ...sample, high: sample.price, low: sample.price })),
    ...bars.map(({ date, close: price, high, low }) => ({
      timestamp: Date.parse(date),
      price,
      high,
      low,
    })),
  ].filter(({ timestamp }) => timestamp > createdAt && timestamp <= expiresAt);
  // Keeps the path from ever being empty, which the last price and the highest and lowest prices
  // below depend on.
  const start = { timestamp: createdAt, price: reference, high: reference, low: reference };
  // Samples and bars were joined one after the other, so they must be sorted for the first touch
  // to be the earliest.
  const path = [start, ...seen.sort((first, second) => first.timestamp - second.timestamp)];

  const touch = findFirstTouch(prediction, path);
  // A touch decides at once, but its absence is final only from the expiry on.
  if (!touch && now < expiresAt) return null;

  const actualVerdict = touch?.verdict ?? 'no_edge';
  // Without a touch this is the time of the check, not the expiry: checked 400 seconds after
  // creation, a five-minute prediction gets an `elapsedMs` of 400,000.
  const resolvedAt = touch?.timestamp ?? now;
  const touchedAt = touch ? new Date(touch.timestamp).toISOString() : null;
  // The highest and lowest prices span the whole path, including points after the touch. For
  // samples of 100.6 and then 99, the verdict is up and the lowest price is 99.
  return {
    ...pending,
    status: 'resolved',
    secondsRemaining: 0,
    actualVerdict,
    matched: prediction.verdict === actualVerdict,
    resolvedAt: new Date(resolvedAt).toISOString(),
    resolvedAtEt: formatEtTimestamp(resolvedAt),
    elapsedMs: resolvedAt - createdAt,
    priceAtResolution: touch?.price ?? path.at(-1)!.price,
    firstTouchAt: touchedAt,
    firstTouchAtEt: formatEtTimestamp(touchedAt),
    firstTouchPrice: touch?.price ?? null,
    maxSeenPrice: Math.max(...path.map(({ high }) => high)),
    minSeenPrice: Math.min(...path.map(({ low }) => low)),
    sampledPointCount: path.length,
  };
}

/** Empty if the request fails; then only the live prices count. */
async function loadMinuteBars(symbol: string, time: string): Promise<MarketBar[]> {
  try {
    const request = { barSize: '1 min', extendedHours: true };
    // The day is the Eastern date of the prediction's creation, not today, as it may be resolved
    // on a later day.
    return readHistory(await tradingApi.getTradingMonitorOhlc(symbol, etDateOf(time)!, request));
  } catch (error) {
    logger.warn(`Failed to load the bars for the prediction of ${symbol}:`, error);
    return [];
  }
}

/**
 * Tries the prices at hand first and requests bars only when they can't prove that no target was
 * touched.
 */
async function resolveOne(desk: Desk, key: string, prediction: StoredDirectionPrediction) {
  const { realtimeResolution: pending, symbol } = prediction;
  // Skips predictions that are untracked, resolved or waiting for their bars.
  if (pending?.status !== 'pending' || loading.has(pending.predictionId)) return;
  // Copied before the await, so that the second attempt sees the same samples whatever happens to
  // the desk's list meanwhile.
  const samples = [...(desk.recentPrices.get(symbol) ?? [])];
  const isSelected = symbol === desk.list.get().selectedSymbol;
  let bars = isSelected ? getMinuteBars(desk) : [];
  let resolved = resolvePrediction(prediction, pending, { samples, bars }, Date.now());

  // Live prices are kept for minutes, and only while the home screen is open: "no touch" needs bars.
  const isCovered = bars.length > 0 && Date.parse(bars[0]!.date) <= Date.parse(pending.createdAt);
  // A touch needs no further proof. "No edge" does, unless the bars reach back to the creation.
  if (resolved?.actualVerdict === 'no_edge' && !isCovered) {
    // Set before the await, because the next check may come while the bars load and would request
    // them again.
    loading.add(pending.predictionId);
    bars = await loadMinuteBars(symbol, pending.createdAt);
    loading.delete(pending.predictionId);
    // A newer prediction has replaced this one meanwhile.
    if (desk.direction.get().predictions[key] !== prediction) return;
    // The expiry has passed by now, so this gives a result even if no bars came. The loaded bars
    // may turn "no edge" into a touch.
    resolved = resolvePrediction(prediction, pending, { samples, bars }, Date.now());
  }
  if (resolved) putPrediction(desk, key, { ...prediction, realtimeResolution: resolved });
}

/** Resolves each pending prediction whose target was touched or that has expired. */
export async function resolveDirectionPredictions(desk: Desk): Promise<void> {
  // Goes through the predictions of all symbols and choices, not only those shown.
  const predictions = Object.entries(desk.direction.get().predictions);
  await Promise.all(predictions.map(([key, prediction]) => resolveOne(desk, key, prediction)));
}
