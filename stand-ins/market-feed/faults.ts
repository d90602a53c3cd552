import type { RequestHandler } from 'express';

/** Replaces the normal response to a request. */
export type Fault =
  /** Any response, such as a rate limit, an error or invalid data. */
  | { status: number; body: string }
  /** Nothing happens and nobody answers. */
  | 'hang'
  /** The request is carried out, but its answer never arrives. */
  | 'lost answer';

/** Each fault must be requested, so that a test sees its client fail and recover. */
export function createFaults() {
  const pending: Fault[] = [];

  const handler: RequestHandler = (_request, response, next) => {
    const fault = pending.shift();
    // A hanging request ends when the client aborts or the stand-in stops.
    if (fault === 'hang') return;
    if (fault === 'lost answer') response.end = () => response;
    if (fault && typeof fault === 'object') {
      response.status(fault.status).type('json').send(fault.body);
    } else next();
  };

  return {
    handler,
    /** Makes one more request fail. */
    failNext: (fault: Fault) => {
      pending.push(fault);
    },
  };
}
