import { AppError } from '../../../shared/errors';
import type { MarketBar } from '../../../shared/market-bars';
import { toFiniteNumberOrNull, toMilliseconds } from '../../../shared/value-readers';
import { repairBarSpikes } from '../../strategy-engine';

/** Null for a bar without a time or without one of its prices: a chart stops at such a bar. */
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
 * The bars of an answer, in the order of time, without the spikes of the early premarket, which show
 * best with the last price before them. A limit leaves the newest. Throws what the server said when
 * there is no answer.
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
