import { requestErrorText } from '../api/error-texts';
import { translateCodedText, type Translate } from '../i18n';

/** The server can't be reached, or ended in mid-answer. */
export class ServerStoppedError extends Error {
  override name = 'ServerStoppedError';
}

/** For a failed fetch or read, of which the browser only says "network error". */
export function throwConnectionError(cause: unknown): never {
  if (!(cause instanceof TypeError)) throw cause;
  throw new ServerStoppedError('The server stopped responding.', { cause });
}

/** Returns the message to show for a failed stream, with what to do if the server has stopped. */
export function explainStreamFailure(error: unknown, t: Translate, fallback: string): string {
  if (error instanceof ServerStoppedError) return t('common.serverStopped');
  return translateCodedText(t, requestErrorText(error, fallback));
}
