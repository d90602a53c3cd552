import {
  createTimeFormat,
  formatPercent,
  formatSignedPercent,
  isFigure,
  absentFigure,
  type Figure,
} from '../../foundation/format';
import { MARKET_TIME_ZONE } from '../../../shared/market-time';
import { toMilliseconds, type Instant } from '../../../shared/value-readers';

export const clamp = (value: number, min: number, max: number): number =>
  Math.min(Math.max(value, min), max);

export const figureOrNull = (value: Figure): number | null => (isFigure(value) ? value : null);

/** A percent change, with a plus only above zero. */
export const formatChange = (value: Figure): string =>
  isFigure(value) && value > 0 ? formatSignedPercent(value) : formatPercent(value, 2);

/** Green from zero up, red below, grey when missing. */
export function changeColor(value: Figure): string {
  if (!isFigure(value)) return 'text-muted';
  return value >= 0 ? 'text-gain' : 'text-loss';
}

/** `9:35 AM`, Eastern Time. */
export const formatEtClock = createTimeFormat({
  hour: 'numeric',
  minute: '2-digit',
  timeZone: MARKET_TIME_ZONE,
});

/** `9:35 AM ET`, or a dash for what isn't a time. */
export function formatEtStamp(instant: Instant | null | undefined): string {
  const time = toMilliseconds(instant);
  return time === null ? absentFigure : `${formatEtClock(time)} ET`;
}

/** The `points` attribute of an SVG polyline. */
export const toSvgPoints = (points: [x: number, y: number][]): string =>
  points.map(([x, y]) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ');
