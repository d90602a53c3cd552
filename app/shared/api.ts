/** The body of every failed call under `/api`. Some routes add fields of their own. */
export interface ApiErrorReply {
  success: false;
  /** For the user, in English. */
  error: string;
  /** Machine-readable, such as `BETA_ACCESS_DENIED`. */
  code?: string;
  details?: string | Record<string, unknown>;
}

/** The error code of anything that fails because Python isn't installed. */
export const PYTHON_MISSING = 'PYTHON_MISSING';

export interface SuccessReply {
  success: true;
}
