import type { RealtimeStreamMessage } from './types';

/** Python writes missing numbers as NaN or Infinity, which is invalid JSON. */
const notANumber = /:\s*(?:NaN|-?Infinity)\b/g;

const messageTypes = new Set<unknown>([
  'subscribed',
  'unsubscribed',
  'stalled',
  'error',
  'tick',
  'bar',
]);

/**
 * Parses one line of a live feed. Returns null for an unknown message type, and throws for invalid
 * JSON.
 */
export function parseStreamMessage(line: string): RealtimeStreamMessage | null {
  const message: unknown = JSON.parse(line.replace(notANumber, ': null'));
  const isKnown =
    typeof message === 'object' &&
    message !== null &&
    'type' in message &&
    messageTypes.has(message.type);
  return isKnown ? (message as RealtimeStreamMessage) : null;
}
