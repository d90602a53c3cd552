import { toMilliseconds } from '../../shared/value-readers';

/** A date with or without hyphens, then the time of day; what follows names no zone we know. */
const otherForm = /^\s*(\d{4})-?(\d\d)-?(\d\d)[\s-]+(\d\d:\d\d:\d\d)/;

/**
 * Milliseconds since 1970 of a broker's time, or null for what isn't one. Brokers tell ISO 8601; a
 * text that the server couldn't read comes as it was and counts as local time.
 */
export function parseBrokerTime(text: string | null | undefined): number | null {
  const time = toMilliseconds(text);
  if (time !== null || !text) return time;
  return toMilliseconds(
    text.replace(otherForm, '$1-$2-$3T$4').slice(0, 'YYYY-MM-DDTHH:MM:SS'.length),
  );
}
