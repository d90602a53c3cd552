import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, etTimeOf } from '../../../shared/market-time';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { mergeLiveBar } from '../bars/live-bars';
import type { Desk } from '../desk/desk';

const MIN_SPAN_SECONDS = 600;

/**
 * Corrects live bars with fetched ones: adds missing bars, and replaces completed ones that lack
 * trades. The others keep their live prices and take over only the volume.
 */
function correctBars(bars: MarketBar[], fetched: readonly MarketBar[]): MarketBar[] {
  const newest = fetched.at(-1);
  return fetched.reduce((corrected, bar) => {
    const time = Date.parse(bar.date);
    const index = corrected.findLastIndex(({ date }) => Date.parse(date) === time);
    const known = corrected[index];
    if (!known) return mergeLiveBar(corrected, { bar });
    if (known.volume === bar.volume) return corrected;
    const isWhole = bar !== newest && bar.volume > known.volume;
    return corrected.with(index, isWhole ? bar : { ...known, volume: bar.volume });
  }, bars);
}

/**
 * Fetches the bars since a time and corrects the live ones, which lack the trades before the stream
 * began and during its outages.
 */
export async function reconcileBars(
  { chart }: Desk,
  since: number,
  isOver: () => boolean,
): Promise<void> {
  const { shown } = chart.get();
  const seconds = barSizeToSeconds(shown?.barSize);
  if (!shown || seconds === null) return;
  const from = since - Math.max(5 * seconds, MIN_SPAN_SECONDS) * 1000;
  const isOfToday = etDateOf(from) === etDateOf(Date.now());
  const { bars: fetched, reply } = await fetchTradingDay(shown.symbol, {
    barSize: shown.barSize,
    startTime: isOfToday ? etTimeOf(from)!.slice(0, 5) : undefined,
    forceRefresh: true,
    allowBarSizeFallback: true,
    priority: 'background',
  });
  if (isOver() || barSizeToSeconds(reply.barSize) !== seconds) return;
  chart.set(({ bars }) => ({ bars: correctBars(bars, fetched) }));
}
