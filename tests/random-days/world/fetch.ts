import type { HttpReply, HttpRequest } from './http-exchange';

/** `fetch`, as far as the product uses it, over a way of the day. */
export function createFetch(send: (request: HttpRequest) => Promise<HttpReply>) {
  return async (address: string, init: RequestInit = {}) => {
    const { pathname, search } = new URL(address);
    const { signal, method = 'GET', headers, body } = init;
    signal?.throwIfAborted();
    let onAbort = () => {};
    const aborted = new Promise<never>((_resolve, reject) => {
      onAbort = () => reject(signal?.reason as Error);
      signal?.addEventListener('abort', onAbort);
    });
    const request = {
      method,
      url: pathname + search,
      headers: Object.fromEntries(new Headers(headers)),
      body: typeof body === 'string' ? body : '',
    };
    const reply = await Promise.race([aborted, send(request)]).finally(() =>
      // Node keeps a signal for as long as somebody listens.
      signal?.removeEventListener('abort', onAbort),
    );
    const { status } = reply;
    const ok = status >= 200 && status < 300;
    return { status, ok, headers: new Headers(), text: async () => reply.body };
  };
}

export type DayFetch = ReturnType<typeof createFetch>;
