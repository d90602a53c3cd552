/** An error in the format of Google's APIs. */
export class CloudError extends Error {
  constructor(
    readonly httpStatus: number,
    /** Google's error status, such as `PERMISSION_DENIED`. */
    readonly status: string,
    message: string,
  ) {
    super(message);
  }
}

export function invalidArgument(message: string): CloudError {
  return new CloudError(400, 'INVALID_ARGUMENT', message);
}
