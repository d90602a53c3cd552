import { AppError } from '../../../shared/errors';
import type { MarketBar } from '../../../shared/market-bars';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';
import { repairBarSpikes } from '../../foundation/bar-repair';

/** Null for a bar without a valid time or with a missing price, which would break a chart. */
export function readBar(bar: MarketBar): MarketBar | null {
  const open = toFiniteNumberOrNull(bar.open);
  const high = toFiniteNumberOrNull(bar.high);
  const low = toFiniteNumberOrNull(bar.low);
  const close = toFiniteNumberOrNull(bar.close);
  if (open === null || high === null || low === null || close === null) return null;
  if (toMilliseconds(bar.date) === null) return null;
  return { ...bar, open, high, low, close, volume: toFiniteNumberOrNull(bar.volume) ?? 0 };
}

interface BarsReply {
  success: boolean;
  data: MarketBar[];
  error?: string;
  details?: string;
  code?: string;
}

/**
 * Returns a reply's valid bars, sorted by time and with early premarket spikes repaired; the last
 * price before the bars helps to detect these. A limit keeps the newest bars. Throws the server's
 * error.
 */
export function readHistory(
  reply: BarsReply,
  limit = Infinity,
  priceBefore?: number | null,
): MarketBar[] {
  if (!reply.success) {
    throw new AppError(reply.details ?? reply.error ?? 'No bars.', { code: reply.code });
  }
  const bars = reply.data
    .map(readBar)
    .filter((bar) => bar !== null)
    .map((bar) => ({ bar, time: Date.parse(bar.date) }))
    .sort((first, second) => first.time - second.time)
    .map(({ bar }) => bar);
  return repairBarSpikes(bars, priceBefore).slice(-limit);
}
