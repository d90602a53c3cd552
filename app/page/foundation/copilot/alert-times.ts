/** An alert's times for display, in Eastern Time. */
import { findAlertEnd } from '../../../shared/alert-lifetime';
import type { CopilotAlertDraft } from '../../../shared/copilot-messages';
import type { Language } from '../../../shared/languages';
import { etTimeOf, MARKET_TIME_ZONE } from '../../../shared/market-time';
import { toMilliseconds } from '../../../shared/value-readers';
import { createTimeFormat } from '../format';
import type { CopilotAlert } from './alert-store';

const formatDay = (time: number, language: Language): string =>
  createTimeFormat({ month: 'short', day: 'numeric', timeZone: MARKET_TIME_ZONE }, language)(time);

/** The clock runs from left to right in Hebrew too. */
const formatTime = (time: number, language: Language): string =>
  `${formatDay(time, language)}, \u2066${etTimeOf(time)!.slice(0, 5)} ET\u2069`;

/** When the alert fired: `Dec 29, 15:30 ET`. Null if that wasn't stored. */
export function formatFiringTime({ firedAt }: CopilotAlert, language: Language): string | null {
  const time = toMilliseconds(firedAt);
  return time === null ? null : formatTime(time, language);
}

/** The last day of an alert or draft, `Jan 26`, with the time if it ends during that day. */
export function formatAlertEnd(alert: CopilotAlertDraft, language: Language): string {
  const end = findAlertEnd(alert);
  return etTimeOf(end) === '00:00:00' ? formatDay(end - 1, language) : formatTime(end, language);
}
