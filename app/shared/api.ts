import type { CodedText, TextValues } from './coded-texts';

/** What became of an order, a change or a cancel that has failed. */
export type FailedOutcome =
  /** It hasn't gone out, or the broker has certainly not taken it, and it may be sent again. */
  | 'notSent'
  /** The broker, or one of our own rules, is against it. The error's code names the rule. */
  | 'refused'
  /** No answer came. It may have been carried out, so it must not be sent again. */
  | 'unknown';

/** The body of every failed call under `/api`. Some routes add fields of their own. */
export interface ApiErrorReply {
  success: false;
  /** For the user, in English. */
  error: string;
  /** Machine-readable, such as `BETA_ACCESS_DENIED`. */
  code?: string;
  /** With the code, the page writes the error in the user's language. */
  values?: TextValues;
  details?: string;
  /** Missing means `refused`. */
  outcome?: FailedOutcome;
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
