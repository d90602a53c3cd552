import { addDays } from './calendar-dates';
import { etDateOf, etToInstant } from './market-time';
import { toMilliseconds } from './value-readers';

/** How long an alert lasts that names no end. A price can take weeks to reach a level. */
export const DEFAULT_ALERT_WEEKS = 4;

interface AlertTimes {
  /** ISO 8601; null for the default. */
  expiresAt: string | null;
  /** When it was armed: YYYY-MM-DD in Eastern Time. A draft would be armed today. */
  tradingDateEt?: string;
}

/** Returns when an alert ends, in epoch milliseconds. */
export function findAlertEnd({ expiresAt, tradingDateEt }: AlertTimes): number {
  const isDated = toMilliseconds(tradingDateEt) !== null;
  const firstDay = isDated ? tradingDateEt! : etDateOf(Date.now())!;
  return toMilliseconds(expiresAt) ?? etToInstant(addDays(firstDay, DEFAULT_ALERT_WEEKS * 7 + 1))!;
}
