import type { RealtimeStreamMessage } from './types';

/** Python writes a missing number as a bare word that JSON doesn't know. */
const notANumber = /:\s*(?:NaN|-?Infinity)\b/g;

const messageTypes = new Set<unknown>(['subscribed', 'unsubscribed', 'error', 'tick', 'bar']);

/** Reads one line of a live feed. Null for a message of no known type; throws for what isn't JSON. */
export function parseStreamMessage(line: string): RealtimeStreamMessage | null {
  const message: unknown = JSON.parse(line.replace(notANumber, ': null'));
  const isKnown =
    typeof message === 'object' &&
    message !== null &&
    'type' in message &&
    messageTypes.has(message.type);
  return isKnown ? (message as RealtimeStreamMessage) : null;
}
