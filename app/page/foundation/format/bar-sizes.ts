import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type { Language } from '../../../shared/languages';

const units = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1],
] as const;

/** Returns "15 minutes" for "15 mins". An unknown bar size is returned unchanged. */
export function formatBarLength(barSize: string, language: Language): string {
  const seconds = barSizeToSeconds(barSize);
  if (seconds === null) return barSize;
  const [unit, length] = units.find(([, length]) => seconds % length === 0)!;
  const format = new Intl.NumberFormat(language, { style: 'unit', unit, unitDisplay: 'long' });
  return format.format(seconds / length);
}

/** "15 mins" in English. The Hebrew words also keep their order in a left-to-right line. */
export const formatBarSize = (barSize: string, language: Language): string =>
  language === 'he' ? `\u2067${formatBarLength(barSize, language)}\u2069` : barSize;
