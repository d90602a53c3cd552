/*
 * Runs the event channel on a real loopback server and talks to it both as a page, through the
 * Socket.IO client, and as a bare HTTP client that sets its own headers. Each test gets a fresh
 * server. One test covers replies and messages to one page or all; the others check which
 * handshakes and later requests get through, with status 200 or 101 for those let in and 403 for
 * the rest.
 */
import { once } from 'node:events';
import { createServer, request, type IncomingMessage } from 'node:http';
import { io, type ManagerOptions, type Socket } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PageToServerEvents, ServerToPageEvents } from '../shared/event-channel';
import { createEventChannel, type EventChannel } from './event-channel';
import { listenOnLoopback } from './listening';

let channel: EventChannel;
let address = '';
let pages: Socket<ServerToPageEvents, PageToServerEvents>[] = [];

beforeEach(async () => {
  const httpServer = createServer();
  channel = createEventChannel({
    httpServer,
    isAllowedOrigin: (origin) => origin === 'http://localhost:3020',
  });
  // Port 0 lets the system choose a free one.
  address = `http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}`;
});

afterEach(async () => {
  for (const page of pages) page.disconnect();
  pages = [];
  await channel.close();
});

async function openPage(options: Partial<ManagerOptions> = {}) {
  // Without `forceNew`, a second call for the same address would share the first page's
  // connection. With reconnection off, a refused page fails once instead of retrying.
  const page: (typeof pages)[number] = io(address, {
    forceNew: true,
    reconnection: false,
    transports: ['websocket'],
    ...options,
  });
  pages.push(page);
  await new Promise<void>((resolve, reject) => {
    page.once('connect', resolve);
    page.once('connect_error', reject);
  });
  return page;
}

test('supports requests with replies, and messages to one page or all', async () => {
  channel.on('connection', (connection) => {
    connection.on('unsubscribe-live-bars', (_request, reply) => reply?.({ success: true }));
  });
  const first = await openPage();
  const second = await openPage({ transports: ['polling'] });
  expect(channel.engine.clientsCount).toBe(2);
  const bars = { symbol: 'AAPL', barSize: '1 min' };
  expect(await first.emitWithAck('unsubscribe-live-bars', bars)).toEqual({ success: true });

  const received: string[] = [];
  first.on('test-connection', ({ message }) => received.push(`first ${message}`));
  second.on('test-connection', ({ message }) => received.push(`second ${message}`));
  channel.to(second.id!).emit('test-connection', { message: 'one' });
  channel.emit('test-connection', { message: 'all' });
  await vi.waitFor(() => expect(received).toHaveLength(3));
  // The pages have separate connections, so the order of arrival between them isn't fixed.
  expect(received.sort()).toEqual(['first all', 'second all', 'second one']);
});

const upgrade = {
  connection: 'Upgrade',
  upgrade: 'websocket',
  'sec-websocket-version': '13',
  'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
};

async function statusOf(query: string, headers: Record<string, string> = {}) {
  const outgoing = request(`${address}/socket.io/?EIO=4&${query}`, { headers }).end();
  // Node emits `upgrade` instead of `response` when the server answers 101, so whichever comes
  // first carries the status.
  const [reply] = (await Promise.race([once(outgoing, 'response'), once(outgoing, 'upgrade')])) as [
    IncomingMessage,
  ];
  reply.socket.destroy();
  return reply.statusCode;
}

test.each([
  ['no origin', {}, true],
  ['an allowed origin', { origin: 'http://localhost:3020', 'sec-fetch-site': 'cross-site' }, true],
  ['our own page', { 'sec-fetch-site': 'same-origin' }, true],
  ['another origin', { origin: 'https://site.example' }, false],
  ['a sandboxed page', { origin: 'null' }, false],
  ['a tag of a page on another port', { 'sec-fetch-site': 'same-site' }, false],
  ['a tag of another site', { 'sec-fetch-site': 'cross-site' }, false],
  ['a prefetch', { 'sec-fetch-site': 'none' }, false],
  ['a name pointed to this computer', { host: 'rebound.example' }, false],
])('a handshake, and a request within a session, with %s', async (_, headers, isLetIn) => {
  const opening = await (await fetch(`${address}/socket.io/?EIO=4&transport=polling`)).text();
  // The first character of the reply is the packet type, as in `0{"sid":...}`; the rest is JSON.
  const { sid } = JSON.parse(opening.slice(1)) as { sid: string };
  const upgrading = { ...headers, ...upgrade };
  expect(await statusOf('transport=polling', headers)).toBe(isLetIn ? 200 : 403);
  expect(await statusOf('transport=websocket', upgrading)).toBe(isLetIn ? 101 : 403);
  expect(await statusOf(`transport=websocket&sid=${sid}`, upgrading)).toBe(isLetIn ? 101 : 403);
  // Only the refusal is checked here, because an accepted poll may be held open until the server
  // has something to send.
  if (!isLetIn) expect(await statusOf(`transport=polling&sid=${sid}`, headers)).toBe(403);
});

test.each(['j=0', 'j', '%6A=0'])('rejects JSONP (%s) for everyone', async (query) => {
  // Sent without an origin, these requests would get in but for `j`, which counts with or without
  // a value and also when percent-encoded.
  expect(await statusOf(`transport=polling&${query}`)).toBe(403);
});
