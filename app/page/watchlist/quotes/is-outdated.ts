import { etDateOf } from '../../../shared/market-time';
import { currentTradingDate, isMarketClosed } from '../market-day';
import type { WatchlistItem } from '../types';

/**
 * Whether a streamed price is from before an outage or a pause of its stream, or of an earlier day. The
 * broker's own price of a position is newer then: it may be from after a gap or a split.
 */
export const isOutdated = ({
  symbol,
  status,
  lastUpdate,
}: Pick<WatchlistItem, 'symbol' | 'status' | 'lastUpdate'>): boolean =>
  status === 'error' ||
  (lastUpdate !== null &&
    ((status === 'idle' && !isMarketClosed(symbol)) ||
      etDateOf(lastUpdate)! < currentTradingDate(symbol)));
