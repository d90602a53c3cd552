import type { RequestHandler } from 'express';

/** What a request meets instead of its proper answer. */
export type Fault =
  /** Any answer: a limit that was reached, a refusal, garbage. */
  | { status: number; body: string }
  /** Nothing happens and nobody answers. */
  | 'hang'
  /** The request is carried out, but its answer never arrives. */
  | 'lost answer';

/** Faults are asked for one by one, so that a test sees its client fail and then recover. */
export function createFaults() {
  const pending: Fault[] = [];

  const handler: RequestHandler = (_request, response, next) => {
    const fault = pending.shift();
    // An open request ends when its client gives up or the stand-in stops.
    if (fault === 'hang') return;
    if (fault === 'lost answer') response.end = () => response;
    if (fault && typeof fault === 'object') {
      response.status(fault.status).type('json').send(fault.body);
    } else next();
  };

  return {
    handler,
    /** Each call lets one more request fail. */
    failNext: (fault: Fault) => {
      pending.push(fault);
    },
  };
}
