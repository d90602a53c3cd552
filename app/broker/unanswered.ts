import { AppError, UnansweredError } from '../shared/errors';

/** Passes on why an order failed. One that may stand all the same must not be sent again unseen. */
export function warnOfLostOrder(error: unknown): never {
  if (!(error instanceof UnansweredError)) throw error;
  const reason = error.message.replace(/\.$/, '');
  throw new AppError(
    `${reason}. The order may still have reached the broker. Check your open orders before you send it again.`,
    { cause: error },
  );
}
