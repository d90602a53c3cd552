import { codedText } from '../shared/coded-texts';
import { errorText, UnansweredError } from '../shared/errors';

/** Rethrows an order's error, with a warning not to retry blindly if the order may be open. */
export function warnOfLostOrder(error: unknown): never {
  if (!(error instanceof UnansweredError)) throw error;
  const reason = [errorText(error, '')];
  throw new UnansweredError(codedText('ORDER_MAY_STAND', { reason }), { cause: error });
}
