/** Recognises the events with which a tool reports that its usage limit is reached. */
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
  /** In the tool's words; empty when it gives only a code. */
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
    // The same event also tells of a limit that is near.
    const status = isRecord(info) ? readText(info['status']) : '';
    if (!status || status.toLowerCase() === 'rejected') return true;
  }
  const code = isRecord(error) ? error['code'] || error['type'] : error;
  const status = firstPresent(event, ['api_error_status', 'status', 'statusCode']);
  return limitCode.test(readText(code)) || toFiniteNumberOrNull(status) === 429;
}

/** The texts of an event that may tell of the limit in words. */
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

/** Tools give seconds or milliseconds. */
function readResetTime(event: Event): string | null {
  const info = readRecord(event['rate_limit_info']);
  const value = info['resetsAt'] ?? firstPresent(event, ['resetsAt', 'retryAt']);
  const time = toFiniteNumberOrNull(value) ?? 0;
  return time > 0 ? safeIsoDate(time < 1e12 ? time * 1000 : time) : null;
}
