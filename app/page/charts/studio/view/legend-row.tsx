/*
 * Turns the hovered index into one line with the bar's date, time, prices, volume and change from
 * the bar before. With no bar each figure falls back to a placeholder and the line is hidden but
 * still laid out.
 */
import { etTimeOf } from '../../../../shared/market-time';
import { formatEtDate } from '../../../foundation/format';
import { classNames } from '../../../foundation/ui';
import { ABSENT, percentChange, signedPercent } from '../insight/figures';
import { isSecondsBarSize } from '../state/date-range';
import type { StudioState } from '../types';

const dollars = (price?: number) => `$${price?.toFixed(2) ?? ABSENT}`;
/**
 * An unchanged price counts as a gain.
 */
const directionClass = (isDown: boolean) => (isDown ? 'text-loss' : 'text-gain');

/** The bar under the crosshair. Without one the row keeps its height, so the chart doesn't move. */
export function LegendRow({ state, index }: { state: StudioState; index: number | null }) {
  const { bars, mode, loadedInfo } = state;
  // At index 0 there is no previous bar, and an index past the end, as after a shorter load, gives
  // no bar either. Both are handled as undefined below.
  const [previous, bar] = index === null ? [] : [bars[index - 1], bars[index]];
  // Change compares with the previous close, but the colour of C compares with the bar's own open.
  // After a close of 100, a bar from 105 to 103 has a red C and a green change of 3%.
  const change = percentChange(bar?.close, previous?.close);
  const showsSeconds = mode === 'realtime' || isSecondsBarSize(loadedInfo?.barSize ?? '');
  // Eight characters keep 10:15:30 and five keep 10:15.
  const time = etTimeOf(bar?.date)?.slice(0, showsSeconds ? 8 : 5) ?? ABSENT;
  const items = [
    { label: 'O', text: dollars(bar?.open) },
    { label: 'H', text: dollars(bar?.high), color: 'text-gain' },
    { label: 'L', text: dollars(bar?.low), color: 'text-loss' },
    { label: 'C', text: dollars(bar?.close), color: bar && directionClass(bar.close < bar.open) },
    { label: 'V', text: bar ? (bar.volume || 0).toLocaleString() : ABSENT, color: 'text-info' },
    {
      label: 'Change',
      text: signedPercent(change),
      color: change === null ? undefined : directionClass(change < 0),
    },
  ];
  return (
    <div className="h-8 shrink-0 overflow-hidden border-b border-line px-4">
      <p
        className={classNames('figure flex h-full items-center gap-4 text-sm', !bar && 'invisible')}
      >
        <span className="font-medium">{bar ? formatEtDate(Date.parse(bar.date)) : ABSENT}</span>
        <span className="text-soft">{time} ET</span>
        {items.map(({ label, text, color }) => (
          <span key={label} className={color}>
            <span className="text-muted">{label}</span> {text}
          </span>
        ))}
      </p>
    </div>
  );
}
