import type { BrokerPosition } from '../../../shared/broker-records';
import type { StrategyPosition } from '../../../shared/strategy-context';

const entryPriceNames = [
  'averageEntryPrice',
  'averageCost',
  'avgEntryPrice',
  'averagePrice',
  'entryPrice',
] as const;

/** Returns a copy with the entry price under all of its field names. */
export function normalizePositionPrices(
  position: BrokerPosition | null | undefined,
): StrategyPosition | null {
  if (!position) return null;
  const copy: StrategyPosition = { ...position };
  const entryPrice = entryPriceNames
    .map((name) => copy[name])
    .find((price) => Number.isFinite(price) && Number(price) > 0);
  if (entryPrice) for (const name of entryPriceNames) copy[name] ??= entryPrice;
  return copy;
}
