/// <reference types="node" />
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { requestErrorMessage } from './error-texts';
import { createHttpClient, type HttpClient } from './http-client';

const answer = vi.fn<(request: IncomingMessage, reply: ServerResponse) => void>();
const server = createServer((request, reply) => answer(request, reply));
const readToken = vi.fn<() => Promise<string | null>>();
const onSettled = vi.fn();
let client: HttpClient;

beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  client = createHttpClient({ origin: `http://127.0.0.1:${port}`, readToken, onSettled });
});
beforeEach(() => {
  onSettled.mockClear();
  readToken.mockReset().mockResolvedValue(null);
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('sends the current token, the query and the JSON body', async () => {
  const seen: unknown[] = [];
  answer.mockImplementation((request, reply) => {
    const { method, url, headers } = request;
    void request.toArray().then((chunks: Buffer[]) => {
      seen.push([method, url, headers.authorization, Buffer.concat(chunks).toString()]);
      reply.end('{"success":true}');
    });
  });
  const query = { from: 'a&b', limit: 0, all: false, none: undefined, empty: '' };
  await client.get('/api/list', { query });
  readToken.mockResolvedValue('fresh');
  expect(await client.put('/api/thing', { name: 'ü' })).toEqual({ success: true });
  expect(seen).toEqual([
    ['GET', '/api/list?from=a%26b&limit=0&all=false', undefined, ''],
    ['PUT', '/api/thing', 'Bearer fresh', '{"name":"ü"}'],
  ]);
});

test.each([
  [
    'an error message from the server',
    400,
    '{"success":false,"error":" No such order. "}',
    'No such order.',
  ],
  ['an error without a message', 503, '{"error":"  "}', 'Request failed with status code 503'],
  [
    'an HTML page from another program',
    200,
    '<!doctype html>',
    'The server sent an answer that is not JSON',
  ],
])('rejects with the right message for %s', async (_title, status, body, message) => {
  answer.mockImplementation((_request, reply) => reply.writeHead(status).end(body));
  const failure = await client.get('/api/x').catch((error: unknown) => error);
  expect(requestErrorMessage(failure, 'fallback')).toBe(message);
  expect(onSettled).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ method: 'GET', path: '/api/x', status, error: failure }),
  );
});

test('resolves for error statuses that acceptsStatus allows', async () => {
  answer.mockImplementation((_request, reply) => reply.writeHead(404).end('{"success":false}'));
  const acceptsStatus = (status: number) => status === 404;
  expect(await client.get('/api/x', { acceptsStatus })).toEqual({ success: false });
});

test('distinguishes a timeout, an aborted call and an unreachable server', async () => {
  answer.mockImplementation((_request, reply) => reply.flushHeaders());
  const late = client.get('/api/slow', { timeoutMs: 50 });
  await expect(late).rejects.toMatchObject({
    message: 'The server did not answer within 0.05 s',
    status: null,
  });
  const cancelled = client.get('/api/slow', { timeoutMs: 5_000, signal: AbortSignal.timeout(50) });
  await expect(cancelled).rejects.toMatchObject({ name: 'TimeoutError' });
  answer.mockImplementation((request) => request.socket.destroy());
  await expect(client.get('/api/x')).rejects.toMatchObject({
    message: "No connection to Nimbrel. If it isn't running, open it again.",
    status: null,
  });
});
