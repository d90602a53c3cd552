/** The scanner's number formats and colours. A missing figure is a dash without colour. */
import {
  absentFigure,
  formatCompact,
  formatFixed,
  isFigure,
  localDateString,
  type Figure,
} from '../../foundation/format';
import { localeForLanguage, pickByLanguage, type Language } from '../../foundation/i18n';

/**
 * The unit is added only to a real figure, so a missing value stays a bare dash instead of a dash
 * followed by a unit.
 */
export const formatFigure = (value: Figure, decimals = 0, unit = ''): string =>
  isFigure(value) ? formatFixed(value, decimals) + unit : absentFigure;

/** Has a plus only above zero. */
export const formatRise = (value: Figure, decimals: number, unit = ''): string =>
  (isFigure(value) && value > 0 ? '+' : '') + formatFigure(value, decimals, unit);

export function formatCompactNumber(value: Figure): string {
  if (!isFigure(value)) return absentFigure;
  return formatCompact(value, [
    [1_000_000, 1, 'M'],
    [1000, 0, 'K'],
  ]);
}

/**
 * A ratio of exactly 2 is already highlighted. A missing ratio is muted like a low one.
 */
export const volumeRatioColor = (ratio: Figure): string =>
  isFigure(ratio) && ratio >= 2 ? 'text-warn' : 'text-muted';

/** By the rounded score, which is shown. */
export function scoreTextTone(score: number): string {
  // A score of 69.5 rounds to 70 and takes the top tone, so the colour agrees with the whole
  // number on screen.
  const shown = Math.round(score);
  if (shown >= 70) return 'text-gain';
  if (shown >= 55) return 'text-info';
  return shown >= 40 ? 'text-warn' : 'text-muted';
}

/**
 * Null keeps a missing RSI apart from a neutral one. Both limits are inclusive: 30 is oversold and
 * 70 is overbought.
 */
export function rsiState(rsi: Figure): 'oversold' | 'overbought' | 'neutral' | null {
  if (!isFigure(rsi)) return null;
  if (rsi <= 30) return 'oversold';
  return rsi >= 70 ? 'overbought' : 'neutral';
}

/**
 * A missing RSI is looked up as neutral and so gets no colour class.
 */
export const rsiColor = (rsi: Figure): string =>
  ({ oversold: 'text-gain', overbought: 'text-loss', neutral: '' })[rsiState(rsi) ?? 'neutral'];

/** The local time, with the date unless it is today. */
export function formatScanTime(time: number, language: Language): string {
  const date = new Date(time);
  const locale = localeForLanguage(language);
  return localDateString(date) === localDateString()
    ? date.toLocaleTimeString(locale)
    : date.toLocaleString(locale, {
        month: 'short',
        day: 'numeric',
        hour: 'numeric',
        minute: '2-digit',
      });
}

/** `59m`, `1h`, `3d`; empty if the time is invalid. */
export function formatRelativeAge(time: string | null, language: Language): string {
  // A time in the future is held at 0 minutes. Math.max passes NaN on, so a null or unparsable
  // time still reaches the check below.
  const minutes = Math.max(0, Math.floor((Date.now() - Date.parse(time ?? '')) / 60_000));
  if (!isFigure(minutes)) return '';
  if (minutes < 60) return minutes + pickByLanguage(language, 'm', ' דק׳');
  // Units are rounded down: 119 minutes give 1 hour, while 1440 minutes give 24 hours and so
  // become 1 day.
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return hours + pickByLanguage(language, 'h', ' שע׳');
  return Math.floor(hours / 24) + pickByLanguage(language, 'd', ' י׳');
}
