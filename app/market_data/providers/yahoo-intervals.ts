import { barSizeToSeconds, normalizeBarSize } from '../../shared/bar-sizes';

const MINUTE = 60;
const DAY = 86_400;

/** Longest first. */
const intervals: [seconds: number, name: string][] = [
  [7 * DAY, '1wk'],
  [5 * DAY, '5d'],
  [DAY, '1d'],
  [5400, '90m'],
  [3600, '60m'],
  [1800, '30m'],
  [900, '15m'],
  [300, '5m'],
  [120, '2m'],
  [MINUTE, '1m'],
];

export interface YahooInterval {
  /** As Yahoo's requests name it. */
  name: string;
  seconds: number;
  /** Length of the bars after aggregation. */
  barSeconds: number;
  barSize: string;
  /** Whether 1-minute bars replace shorter ones. */
  isFallback: boolean;
}

/** Returns Yahoo's interval for a bar size: the same length, or the longest that divides it. */
export function findYahooInterval(barSize: string, allowFallback: boolean): YahooInterval | null {
  const barSeconds = barSizeToSeconds(barSize || '1 min') ?? MINUTE;
  const [seconds, name] = intervals.find(([length]) => barSeconds % length === 0) ?? [];
  if (seconds && name) {
    const answered = normalizeBarSize(barSize);
    return { name, seconds, barSeconds, barSize: answered, isFallback: false };
  }
  if (barSeconds >= MINUTE || !allowFallback) return null;
  return { name: '1m', seconds: MINUTE, barSeconds: MINUTE, barSize: '1 min', isFallback: true };
}
