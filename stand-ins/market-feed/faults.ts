import type { Request, RequestHandler, Response } from 'express';

/** Replaces the normal response to a request. */
export type Fault =
  /** Any response, such as a rate limit, an error or invalid data. */
  | {
      status: number;
      body: string;
      /** Whether the request takes effect all the same. */
      isCarriedOut?: boolean;
    }
  /** Nothing happens and nobody answers. */
  | 'hang'
  /** The request is carried out, but its answer never arrives. */
  | 'lost answer';

/** Sends these in place of the response that the request's own handler sends. */
function replaceResponse(response: Response, status: number, body: string): void {
  const end = response.end.bind(response);
  response.end = () => {
    response.removeHeader('ETag');
    response
      .status(status)
      .type('json')
      .set('Content-Length', String(Buffer.byteLength(body)));
    return end(body);
  };
}

/** Each fault must be requested, so that a test sees its client fail and recover. */
export function createFaults() {
  const pending: { fault: Fault; isMeant: (request: Request) => boolean }[] = [];

  const handler: RequestHandler = (request, response, next) => {
    const place = pending.findIndex(({ isMeant }) => isMeant(request));
    const fault = place < 0 ? undefined : pending.splice(place, 1)[0]!.fault;
    // A hanging request ends when the client aborts or the stand-in stops.
    if (fault === 'hang') return;
    if (fault === 'lost answer') response.end = () => response;
    else if (fault?.isCarriedOut) replaceResponse(response, fault.status, fault.body);
    else if (fault) return void response.status(fault.status).type('json').send(fault.body);
    next();
  };

  return {
    handler,
    /** Makes one more request fail: the next one, or the next for which `isMeant` returns true. */
    failNext: (fault: Fault, isMeant: (request: Request) => boolean = () => true) => {
      pending.push({ fault, isMeant });
    },
  };
}
