import { UnansweredError } from '../shared/errors';

/** Rethrows an order's error, with a warning not to retry blindly if the order may be open. */
export function warnOfLostOrder(error: unknown): never {
  if (!(error instanceof UnansweredError)) throw error;
  const reason = error.message.replace(/\.$/, '');
  throw new UnansweredError(
    `${reason}. The order may still have reached the broker. Check your open orders before you send it again.`,
    { cause: error },
  );
}
