import { readText } from './value-readers';

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

// There are no months: `m` means minutes.
const unitWords: [seconds: number, words: string[]][] = [
  [1, ['s', 'sec', 'secs', 'second', 'seconds']],
  [MINUTE, ['m', 'min', 'mins', 'minute', 'minutes']],
  [HOUR, ['h', 'hr', 'hrs', 'hour', 'hours']],
  [DAY, ['d', 'day', 'days']],
  [7 * DAY, ['w', 'wk', 'wks', 'week', 'weeks']],
];

const BAR_UNITS_IN_SECONDS: Readonly<Record<string, number>> = Object.fromEntries(
  unitWords.flatMap(([seconds, words]) => words.map((word) => [word, seconds])),
);

/** Whole seconds, at least 1. Whatever follows the unit word is ignored. */
export function barSizeToSeconds(barSize: unknown): number | null {
  const [, count, unit = ''] = /^\s*([\d.]+)\s*([a-z]+)/i.exec(readText(barSize)) ?? [];
  const word = unit.toLowerCase();
  if (!Object.hasOwn(BAR_UNITS_IN_SECONDS, word)) return null;
  const seconds = Number(count) * Number(BAR_UNITS_IN_SECONDS[word]);
  if (!Number.isFinite(seconds)) return null;
  // Absorbs floating-point error, so that 1.1 hours is 3960 seconds and not 3959.
  return Math.max(1, Math.floor(seconds + 1e-6));
}

/** Returns the canonical spelling of a bar size. Other text is returned unchanged. */
export function normalizeBarSize(barSize: unknown): string {
  const seconds = barSizeToSeconds(barSize);
  if (seconds === null) return readText(barSize) || '1 min';
  if (seconds < MINUTE) return withUnit(seconds, 'sec');
  if (seconds < HOUR) return withUnit(seconds / MINUTE, 'min');
  if (seconds < DAY) return withUnit(seconds / HOUR, 'hour');
  return withUnit(seconds / DAY, 'day');
}

function withUnit(count: number, unit: string): string {
  return `${count} ${unit}${count === 1 ? '' : 's'}`;
}

/** The bar sizes that a strategy can ask for. */
export const supportedBarSizes = [
  '1 day',
  '8 hours',
  '4 hours',
  '3 hours',
  '2 hours',
  '1 hour',
  '30 mins',
  '20 mins',
  '15 mins',
  '10 mins',
  '5 mins',
  '3 mins',
  '2 mins',
  '1 min',
  '30 secs',
  '15 secs',
  '10 secs',
  '5 secs',
] as const;

export type SupportedBarSize = (typeof supportedBarSizes)[number];

function findSupported(text: string): SupportedBarSize | null {
  return supportedBarSizes.find((barSize) => barSize === text) ?? null;
}

const strategyUnits = new Map([
  [1, 'sec'],
  [MINUTE, 'min'],
  [HOUR, 'hour'],
  [DAY, 'day'],
]);
const countAndUnit = /\b(\d+) ?([a-z]+)\b/g;

/** Returns the supported bar size for a text such as `5m`, `1_day` or `15-min`, else null. */
export function resolveCanonicalBarSize(text: string | null | undefined): SupportedBarSize | null {
  const words = (text ?? '')
    .toLowerCase()
    .replace(/[-_\s]+/g, ' ')
    .trim();
  const exact = findSupported(words);
  if (exact) return exact;
  for (const [, count, word = ''] of words.matchAll(countAndUnit)) {
    const unit = strategyUnits.get(BAR_UNITS_IN_SECONDS[word] ?? 0);
    if (unit) return findSupported(withUnit(Number(count), unit));
  }
  return null;
}

function barSizeSeconds(text: string | null | undefined): number | null {
  return barSizeToSeconds(resolveCanonicalBarSize(text));
}

/** Shortest first; invalid bar sizes come last. */
export function compareBarSizes(first: string, second: string): number {
  const [a, b] = [barSizeSeconds(first) ?? Infinity, barSizeSeconds(second) ?? Infinity];
  return a === b ? 0 : a - b;
}
