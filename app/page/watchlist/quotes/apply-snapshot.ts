import { isCryptoPair } from '../../../shared/symbols';
import type { TradingDayBars } from '../bars/fetch-trading-day';
import type { Desk } from '../desk/desk';
import { isFeedLive } from '../desk/states';
import { changeItem } from '../list/list-changes';
import { applyQuoteUpdate } from './apply-quote-update';
import { ROW_BAR_SIZE } from './live-updates';
import { extractQuoteFields } from './quote-fields';

/** Applies the last fetched bar to the symbol's row, unless the row has a newer price. */
export function applySnapshot(desk: Desk, symbol: string, { bars, reply }: TradingDayBars): void {
  const last = bars.at(-1);
  if (!last) return;
  const { provider = null, dataMode = null, dataDelay = null } = reply;
  const isLive = isFeedLive(desk.connection.get());
  changeItem(desk.list, symbol, (item) => {
    const changed = applyQuoteUpdate(desk.recentPrices, item, {
      symbol,
      price: last.close,
      isoDate: last.date,
      volume: reply.barSize === ROW_BAR_SIZE ? last.volume : null,
      // A crypto pair's day counts from its first price.
      candidatePrevClose: isCryptoPair(symbol) ? bars[0]!.open : null,
      realtimeSource: 'snapshot',
      marketData: { provider, dataMode, dataDelay, ...extractQuoteFields(last) },
    });
    // A fetched price doesn't mean that the row is streaming.
    const isStreaming = isLive && item.status !== 'error';
    return isStreaming || changed === item ? changed : { ...changed, status: item.status };
  });
}
