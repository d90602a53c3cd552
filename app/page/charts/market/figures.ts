import {
  createTimeFormat,
  formatCalendarDate,
  formatPercent,
  formatSignedPercent,
  isFigure,
  absentFigure,
  type Figure,
} from '../../foundation/format';
import { localeForLanguage, type Language } from '../../foundation/i18n';
import { etDateOf, MARKET_TIME_ZONE } from '../../../shared/market-time';
import { toMilliseconds, type Instant } from '../../../shared/value-readers';

export const figureOrNull = (value: Figure): number | null => (isFigure(value) ? value : null);

/** A percent change, with a plus only above zero. */
export const formatChange = (value: Figure): string =>
  isFigure(value) && value > 0 ? formatSignedPercent(value) : formatPercent(value, 2);

const etClock = { hour: 'numeric', minute: '2-digit', timeZone: MARKET_TIME_ZONE } as const;
const etClocks = {
  en: createTimeFormat(etClock),
  he: createTimeFormat(etClock, localeForLanguage('he')),
};

/** `9:35 AM`, Eastern Time; in Hebrew `9:35`. */
export const formatEtClock = (time: number, language: Language): string => etClocks[language](time);

/**
 * `9:35 AM ET`, with the date unless it is today, or a dash for what isn't a time. Isolated, since
 * figures run from left to right in Hebrew too.
 */
export function formatEtStamp(instant: Instant | null | undefined, language: Language): string {
  const time = toMilliseconds(instant);
  if (time === null) return absentFigure;
  const clock = `${formatEtClock(time, language)} ET`;
  const day = etDateOf(time)!;
  if (day === etDateOf(Date.now())) return clock;
  const locale = localeForLanguage(language);
  const date = formatCalendarDate(day, { month: 'short', day: 'numeric' }, locale);
  return `\u2068${date}, \u2066${clock}\u2069\u2069`;
}

/** The session of a price: `Thu, Dec 24, 4:00 PM ET`. */
export const formatPriceTime = (time: number, language: Language): string =>
  `${new Date(time).toLocaleString(localeForLanguage(language), {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    timeZone: MARKET_TIME_ZONE,
  })} ET`;

/** The `points` attribute of an SVG polyline. */
export const toSvgPoints = (points: [x: number, y: number][]): string =>
  points.map(([x, y]) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ');
