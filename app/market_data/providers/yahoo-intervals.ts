import { barSizeToSeconds, normalizeBarSize } from '../../shared/bar-sizes';

const MINUTE = 60;
const DAY = 86_400;

/** From long to short. */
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
  /** What is asked for. */
  name: string;
  seconds: number;
  /** What the bars are joined to. */
  barSeconds: number;
  barSize: string;
  /** Minutes stand in for shorter bars. */
  isFallback: boolean;
}

/** The service's interval for a bar size: that size itself, or the longest that fits into it. */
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
