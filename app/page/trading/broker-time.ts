import { toMilliseconds } from '../../shared/value-readers';

/** A date with or without hyphens, then the time of day. A zone name after it is ignored. */
const otherForm = /^\s*(\d{4})-?(\d\d)-?(\d\d)[\s-]+(\d\d:\d\d:\d\d)/;

/**
 * Parses a broker's timestamp into epoch milliseconds; null if invalid. Brokers send ISO 8601. Text
 * that the server couldn't parse arrives unchanged and counts as local time.
 */
export function parseBrokerTime(text: string | null | undefined): number | null {
  const time = toMilliseconds(text);
  if (time !== null || !text) return time;
  return toMilliseconds(
    text.replace(otherForm, '$1-$2-$3T$4').slice(0, 'YYYY-MM-DDTHH:MM:SS'.length),
  );
}
