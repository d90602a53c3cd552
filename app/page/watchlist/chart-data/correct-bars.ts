import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { MarketBar } from '../../../shared/market-bars';
import { etDateOf, etTimeOf } from '../../../shared/market-time';
import { fetchTradingDay } from '../bars/fetch-trading-day';
import { mergeLiveBar } from '../bars/live-bars';
import type { Desk } from '../desk/desk';

const MIN_SPAN_SECONDS = 600;

/**
 * Takes over volumes, and what the stream has missed: whole bars, and those that are over and hold
 * less than was traded. All others keep the prices that they had live.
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

/** Asks what has really been traded since a moment: live bars begin with the stream, and end with it. */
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
