/** Detects the events that report an exceeded usage limit. */
import {
  firstPresent,
  isRecord,
  readRecord,
  readText,
  safeIsoDate,
  toFiniteNumberOrNull,
} from '../shared/value-readers';

type Event = Record<string, unknown>;

const limitCode = /rate[_\- ]?limit(ed)?/i;
const limitReason = /\b(rate|session|usage)\s+limit|429|\bresets?\b/i;

export interface UsageLimit {
  /** The tool's own message. Empty if it only sent a code. */
  reason: string;
  /** When the limit resets, ISO 8601. */
  retryAt: string | null;
}

export function findUsageLimit(events: Event[]): UsageLimit | null {
  const limits = events.filter(isRateLimit);
  if (!limits.length) return null;
  const reason = limits.flatMap(listTexts).findLast((text) => {
    const isBareCode = text.replace(limitCode, '') === '';
    return limitReason.test(text) && !isBareCode;
  });
  return { reason: reason ?? '', retryAt: limits.map(readResetTime).findLast(Boolean) ?? null };
}

function isRateLimit(event: Event): boolean {
  const { type, error, rate_limit_info: info } = event;
  if (readText(type).toLowerCase() === 'rate_limit_event') {
    // The same event also warns of an approaching limit.
    const status = isRecord(info) ? readText(info['status']) : '';
    if (!status || status.toLowerCase() === 'rejected') return true;
  }
  const code = isRecord(error) ? error['code'] || error['type'] : error;
  const status = firstPresent(event, ['api_error_status', 'status', 'statusCode']);
  return limitCode.test(readText(code)) || toFiniteNumberOrNull(status) === 429;
}

/** Returns the texts of an event that may describe the limit. */
function listTexts({ result, message, error }: Event): string[] {
  const content = isRecord(message) ? message['content'] : null;
  const blocks = Array.isArray(content) ? content : [content];
  const texts = [
    result,
    message,
    isRecord(error) && error['message'],
    ...blocks.map((block: unknown) => (isRecord(block) ? block['text'] : block)),
  ];
  return texts.filter((text) => typeof text === 'string').map((text) => text.trim());
}

/** Tools send seconds or milliseconds. */
function readResetTime(event: Event): string | null {
  const info = readRecord(event['rate_limit_info']);
  const value = info['resetsAt'] ?? firstPresent(event, ['resetsAt', 'retryAt']);
  const time = toFiniteNumberOrNull(value) ?? 0;
  return time > 0 ? safeIsoDate(time < 1e12 ? time * 1000 : time) : null;
}
