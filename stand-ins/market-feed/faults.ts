import type { RequestHandler } from 'express';

/** What the next requests meet instead of an answer. */
export type Fault = 'garbage' | 'hang' | 'too many requests' | 'server error';

/** Faults are asked for one by one, so that a test sees its client fail and then recover. */
export function createFaults() {
  const pending: Fault[] = [];

  const handler: RequestHandler = (_request, response, next) => {
    const fault = pending.shift();
    if (!fault) next();
    else if (fault === 'garbage') response.type('json').send('{"chart": <html>');
    else if (fault === 'too many requests') response.status(429).send('Too Many Requests\r\n');
    else if (fault === 'server error') response.status(500).send('');
    // A hanging request stays open until its client gives up or the stand-in stops.
  };

  return {
    handler,
    /** Lets the next `times` requests fail. */
    failNext: (fault: Fault, times = 1) => {
      for (let count = 0; count < times; count++) pending.push(fault);
    },
  };
}
