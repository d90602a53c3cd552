import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, etTimeOf } from '../../../shared/market-time';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { mergeLiveBar } from '../bars/live-bars';
import type { Desk } from '../desk/desk';

/** Older bars don't change any more. */
const CORRECTED_BARS = 3;
const LEAST_SPAN_SECONDS = 600;

/** Takes over volumes, and bars that are missing. The prices of known bars stay as they were live. */
export function correctVolumes(bars: MarketBar[], fetched: readonly MarketBar[]): MarketBar[] {
  return fetched.slice(-CORRECTED_BARS).reduce((corrected, bar) => {
    const time = Date.parse(bar.date);
    const index = corrected.findLastIndex(({ date }) => Date.parse(date) === time);
    const known = corrected[index];
    if (!known) return mergeLiveBar(corrected, { bar });
    if (known.volume === bar.volume) return corrected;
    return corrected.with(index, { ...known, volume: bar.volume });
  }, bars);
}

/** Live volumes begin with the stream, not with the bar: asks what has really been traded. */
export async function reconcileRecentVolume({ chart }: Desk, isOver: () => boolean): Promise<void> {
  const { shown } = chart.get();
  const seconds = barSizeToSeconds(shown?.barSize);
  if (!shown || seconds === null) return;
  const from = Date.now() - Math.max(5 * seconds, LEAST_SPAN_SECONDS) * 1000;
  const isOfToday = etDateOf(from) === etDateOf(Date.now());
  const { bars: fetched, reply } = await fetchTradingDay(shown.symbol, {
    barSize: shown.barSize,
    startTime: isOfToday ? etTimeOf(from)!.slice(0, 5) : undefined,
    forceRefresh: true,
    allowBarSizeFallback: true,
    priority: 'background',
  });
  if (isOver() || barSizeToSeconds(reply.barSize) !== seconds) return;
  chart.set(({ bars }) => ({ bars: correctVolumes(bars, fetched) }));
}
