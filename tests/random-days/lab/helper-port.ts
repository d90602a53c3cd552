import { createServer } from 'node:http';
import { closeNow, listenOnLoopback } from '../../../app/platform/listening';
import type { HttpReply, HttpRequest } from '../world/http-exchange';

/** Backtests read their bars from the server over a real port, while the day's clock stands still. */
export async function openHelperPort(handle: (request: HttpRequest) => Promise<HttpReply>) {
  const server = createServer((request, reply) => {
    const { method = 'GET', url = '/' } = request;
    void handle({ method, url, headers: {}, body: '' }).then(({ status, body }) =>
      reply.writeHead(status, { 'content-type': 'application/json' }).end(body),
    );
  });
  return { number: await listenOnLoopback(server, 0), close: () => void closeNow(server) };
}
