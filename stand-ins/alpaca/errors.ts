/** An error in the trading API's format. */
export class AlpacaError extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
    /** Additional fields of the response. */
    readonly details: Record<string, string> = {},
  ) {
    super(message);
  }
}

/** A well-formed request for an invalid order. */
export function unprocessable(message: string): AlpacaError {
  return new AlpacaError(422, 42210000, message);
}
