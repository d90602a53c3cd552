import { TickMarkType } from 'lightweight-charts';
import { etTimeOf } from '../../../shared/market-time';
import { formatEtDay, formatEtPaddedDate, formatEtYear } from '../format';

/** Up to this span a chart shows about one session, so labels need only the time of day. */
const SESSION_SPAN_SECONDS = 36 * 3600;

export const showsDays = (spanSeconds: number): boolean => spanSeconds > SESSION_SPAN_SECONDS;

export interface TimeAxis {
  /** The visible range, in seconds. */
  spanSeconds: number;
  /** False for bars of a day or more. */
  timeVisible: boolean;
  secondsVisible: boolean;
}

/** `time` is in epoch seconds, as on every chart. */
export function tickLabel(time: number, type: TickMarkType, axis: TimeAxis): string {
  const { spanSeconds, timeVisible, secondsVisible } = axis;
  if (!timeVisible || (showsDays(spanSeconds) && type < TickMarkType.Time)) {
    return (type === TickMarkType.Year ? formatEtYear : formatEtDay)(time * 1000);
  }
  return (etTimeOf(time * 1000) ?? '').slice(0, secondsVisible ? 8 : 5);
}

export function crosshairLabel(time: number, { spanSeconds, timeVisible }: TimeAxis): string {
  if (!timeVisible) return formatEtPaddedDate(time * 1000);
  const clock = etTimeOf(time * 1000) ?? '';
  return showsDays(spanSeconds) ? `${formatEtDay(time * 1000)} ${clock}` : clock;
}
