/** A refusal in the form in which the trading API answers it. */
export class AlpacaError extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
    /** Further members of the answer. */
    readonly details: Record<string, string> = {},
  ) {
    super(message);
  }
}

/** The request is understood but makes no sensible order. */
export function unprocessable(message: string): AlpacaError {
  return new AlpacaError(422, 42210000, message);
}
