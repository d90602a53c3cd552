import type { LiveBarEvent, LiveTickEvent } from '../../../shared/live-bars';
import { toFiniteNumberOrNull } from '../../../shared/value-readers';
import { lastPriceTime } from '../bars/live-bars';
import { readBar } from '../bars/read-bars';
import type { QuoteUpdate } from '../types';
import { extractQuoteFields } from './quote-fields';

/** The bars that rows follow. */
export const ROW_BAR_SIZE = '1 min';

/**
 * Null for an invalid bar, and for one of another size than rows show: their volume would depend on
 * what charts, strategies and alerts subscribe to.
 */
export function readLiveBar(event: LiveBarEvent, now = Date.now()): QuoteUpdate | null {
  const { symbol, provider, dataMode, dataDelay, barSize } = event;
  const bar = barSize === ROW_BAR_SIZE ? readBar(event.bar) : null;
  if (!bar) return null;
  return {
    symbol,
    price: bar.close,
    isoDate: lastPriceTime(bar.date, barSize, now),
    volume: bar.volume,
    candidatePrevClose: bar.prevClose ?? null,
    realtimeSource: 'bar',
    marketData: { provider, dataMode, dataDelay, ...extractQuoteFields(bar) },
  };
}

/** Null for a tick without a price. */
export function readLiveTick(event: LiveTickEvent): QuoteUpdate | null {
  const { symbol, provider, dataMode, dataDelay, tick } = event;
  const price = toFiniteNumberOrNull(tick.close);
  if (price === null) return null;
  return {
    symbol,
    price,
    isoDate: tick.date,
    volume: null,
    candidatePrevClose: tick.prevClose,
    realtimeSource: 'tick',
    marketData: { provider, dataMode, dataDelay, ...extractQuoteFields(tick) },
  };
}
