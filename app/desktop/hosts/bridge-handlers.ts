import { errorMessage } from '../../shared/errors';
import type { BridgeReply } from './bridge-script';

type Handler = (argument: unknown) => unknown;

/** The desktop side of the bridge, with one handler per channel. */
export function createBridgeHandlers() {
  const handlers = new Map<string, Handler>();
  return {
    /** Returns a function that removes the handler. */
    handle: (channel: string, handler: Handler): (() => void) => {
      if (handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`);
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },

    answer: async (channel: string, argument: unknown): Promise<BridgeReply> => {
      const handler = handlers.get(channel);
      if (!handler) return { error: `The app has no answer on ${channel}.` };
      try {
        return { value: await handler(argument) };
      } catch (error) {
        return { error: errorMessage(error, String(error)) };
      }
    },
  };
}
