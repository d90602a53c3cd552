/** Watches what the price does after a prediction: which target does it touch first? */
import type { MarketBar } from '../../../shared/market-bars';
import { formatEtTimestamp } from '../../../shared/market-time';
import type { Desk, PriceSample } from '../desk/desk';
import type { PendingPrediction, ResolvedPrediction, StoredDirectionPrediction } from '../types';
import { putPrediction } from './prediction-store';

interface Point extends PriceSample {
  high: number;
  low: number;
}

export interface SeenPrices {
  samples: readonly PriceSample[];
  /** One-minute bars of the day; empty while they aren't there. */
  bars: readonly MarketBar[];
}

function findFirstTouch(
  { upTargetPrice, downTargetPrice, referencePrice }: StoredDirectionPrediction,
  path: readonly Point[],
) {
  let previous = referencePrice;
  for (const { timestamp, price, high, low } of path) {
    const isUp = high >= upTargetPrice;
    const isDown = low <= downTargetPrice;
    // Where a bar holds both, the way that it went decides.
    if (isUp && (!isDown || price >= previous)) {
      return { verdict: 'up_first', timestamp, price: high } as const;
    }
    if (isDown) return { verdict: 'down_first', timestamp, price: low } as const;
    previous = price;
  }
  return null;
}

/** Null while it is open. */
export function resolvePrediction(
  prediction: StoredDirectionPrediction,
  pending: PendingPrediction,
  { samples, bars }: SeenPrices,
  now: number,
): ResolvedPrediction | null {
  const { referencePrice: reference } = prediction;
  const createdAt = Date.parse(pending.createdAt);
  const expiresAt = Date.parse(pending.expiresAt);
  const seen = [
    ...samples.map((sample) => ({ ...sample, high: sample.price, low: sample.price })),
    ...bars.map(({ date, close: price, high, low }) => ({
      timestamp: Date.parse(date),
      price,
      high,
      low,
    })),
  ].filter(({ timestamp }) => timestamp > createdAt && timestamp <= expiresAt);
  const start = { timestamp: createdAt, price: reference, high: reference, low: reference };
  const path = [start, ...seen.sort((first, second) => first.timestamp - second.timestamp)];

  const touch = findFirstTouch(prediction, path);
  // Only the minutes of the whole time can tell that nothing was touched.
  const isCovered = bars.length > 0 && Date.parse(bars[0]!.date) <= createdAt;
  if (!touch && (now < expiresAt || !isCovered)) return null;

  const actualVerdict = touch?.verdict ?? 'no_edge';
  const resolvedAt = touch?.timestamp ?? now;
  const touchedAt = touch ? new Date(touch.timestamp).toISOString() : null;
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

/** Looks at all that are open. The minutes are there for the selected symbol alone. */
export function resolvePredictions(desk: Desk): void {
  const { predictions } = desk.direction.get();
  const { selectedSymbol } = desk.list.get();
  const { signalBars } = desk.strategies.get();
  for (const [key, prediction] of Object.entries(predictions)) {
    const { realtimeResolution, symbol } = prediction;
    if (realtimeResolution?.status !== 'pending') continue;
    const prices = {
      samples: desk.recentPrices.get(symbol) ?? [],
      bars: symbol === selectedSymbol ? signalBars : [],
    };
    const resolved = resolvePrediction(prediction, realtimeResolution, prices, Date.now());
    if (resolved) putPrediction(desk, key, { ...prediction, realtimeResolution: resolved });
  }
}
