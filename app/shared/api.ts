import type { CodedText, TextValues } from './coded-texts';

/** The body of every failed call under `/api`. Some routes add fields of their own. */
export interface ApiErrorReply {
  success: false;
  /** For the user, in English. */
  error: string;
  /** Machine-readable, such as `BETA_ACCESS_DENIED`. */
  code?: string;
  /** With the code, the page writes the error in the user's language. */
  values?: TextValues;
  details?: string | Record<string, unknown>;
}

type ReplyError = Partial<Pick<ApiErrorReply, 'error' | 'code' | 'values'>>;

/** Returns what to tell the user about a failure. */
export function textOfReply({ error, code, values }: ReplyError, fallback = ''): CodedText {
  return { text: error || fallback, code, values };
}

/** The error code of anything that fails because Python isn't installed. */
export const PYTHON_MISSING = 'PYTHON_MISSING';

export interface SuccessReply {
  success: true;
}
