import { pairDayStart } from '../../../shared/pair-day';
import { isCryptoPair } from '../../../shared/symbols';
import { isRegularSession } from '../../../shared/trading-calendar';
import type { TradingDayBars } from '../bars/fetch-trading-day';
import { sumVolume } from '../chart-data/session-figures';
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
  // The bars have the day's whole volume once nothing is added to it.
  const dayVolume = isRegularSession(Date.now()) || isCryptoPair(symbol) ? null : sumVolume(bars);
  changeItem(desk.list, symbol, (item) => {
    const changed = applyQuoteUpdate(desk.recentPrices, item, {
      symbol,
      price: last.close,
      isoDate: last.date,
      volume: reply.barSize === ROW_BAR_SIZE ? last.volume : null,
      candidatePrevClose: isCryptoPair(symbol) ? pairDayStart(bars) : null,
      realtimeSource: 'snapshot',
      marketData: { provider, dataMode, dataDelay, ...extractQuoteFields(last) },
    });
    // A fetched price doesn't mean that the row is streaming.
    const isStreaming = isLive && item.status !== 'error';
    const status = changed === item || isStreaming ? changed.status : item.status;
    return { ...changed, status, dayVolume: changed.dayVolume ?? dayVolume };
  });
}
