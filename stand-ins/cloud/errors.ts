/** A refusal in the form in which Google's services answer it. */
export class CloudError extends Error {
  constructor(
    readonly httpStatus: number,
    /** Google's word for the kind of refusal, such as `PERMISSION_DENIED`. */
    readonly status: string,
    message: string,
  ) {
    super(message);
  }
}

export function invalidArgument(message: string): CloudError {
  return new CloudError(400, 'INVALID_ARGUMENT', message);
}
