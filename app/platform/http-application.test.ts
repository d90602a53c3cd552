/*
 * Sends real HTTP requests to one server on a loopback port, shared by all tests. `beforeAll`
 * registers the body parser, a guard, the routes and the error handler in that order, which
 * Express follows for each request. `send` makes a request and collects the whole reply, while the
 * event stream test holds its connections open and watches both ends.
 */
import { once } from 'node:events';
import { request, type IncomingMessage, type RequestOptions } from 'node:http';
import express, { type ErrorRequestHandler, type Response } from 'express';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openEventStream } from './event-stream';
import { createHttpApplication, parseJsonBodies, signalOfDisconnect } from './http-application';
import { listenOnLoopback } from './listening';

const { application, httpServer } = createHttpApplication();
/**
 * Counts the requests that reach the settings route, to tell a refusal before it from one after
 * it.
 */
const answered = vi.fn();
let port = 0;

beforeAll(async () => {
  const onError: ErrorRequestHandler = (error: Error, _request, reply, next) => {
    // Once the headers are out, the status can't change; Express's own handler then closes the
    // connection.
    if (reply.headersSent) return next(error);
    reply.status(500).json({ failed: error.name });
  };
  application.use(parseJsonBodies());
  application.use('/api', (incoming, reply, next) => {
    if (incoming.headers.authorization) next();
    else reply.sendStatus(401);
  });
  application.post('/api/settings', (incoming, reply) => {
    answered();
    // Without a parsed body this is undefined, which JSON would drop from the reply.
    reply.json({ body: (incoming.body as unknown) ?? 'none' });
  });
  application.post('/api/picture', express.raw({ type: 'image/*' }), (incoming, reply) => {
    reply.json({ bytes: (incoming.body as Buffer).length });
  });
  application.get('/api/fails', async () => Promise.reject(new RangeError('late')));
  // Comes after the routes, because Express passes an error only to handlers registered later.
  application.use('/api', onError);
  // Port 0 lets the system pick a free one.
  port = await listenOnLoopback(httpServer, 0);
});
afterAll(() => httpServer.close());

async function send(path: string, options: RequestOptions = {}, body = '') {
  // A busy machine may stall for longer than the server keeps idle connections.
  const outgoing = request({
    port,
    host: '127.0.0.1',
    path,
    method: 'POST',
    agent: false,
    ...options,
  });
  outgoing.end(body);
  const [reply] = (await once(outgoing, 'response')) as [IncomingMessage];
  const text = (await reply.toArray()).join('');
  return { status: reply.statusCode, text };
}

const signedIn = { authorization: 'Bearer x' };
const json = { ...signedIn, 'content-type': 'application/json' };

// Letter case and port don't matter: 5020 is accepted whatever port the server has. A name that
// merely starts with a loopback address is refused, and so is one with `localhost` before an `@`,
// where a URL has its user name. `[::1]` is refused too, although it is a loopback address.
test.each([
  ['127.0.0.1:5020', 200],
  ['LocalHost', 200],
  ['rebound.example', 403],
  ['127.0.0.1.rebound.example:5020', 403],
  ['localhost:5020@rebound.example', 403],
  ['[::1]:5020', 403],
])('a request for the host "%s" returns %i', async (host, status) => {
  // The mock is shared, so calls from earlier cases would be counted as well.
  answered.mockClear();
  const reply = await send('/api/settings', { headers: { ...signedIn, host } });
  expect(reply.status).toBe(status);
  expect(answered).toHaveBeenCalledTimes(status === 200 ? 1 : 0);
  if (status === 403) expect(JSON.parse(reply.text)).toMatchObject({ success: false });
});

test('a guard applies to every spelling that its routes match', async () => {
  // Express ignores letter case and a final slash when it matches. The 401 shows that the guard
  // sees each spelling, and the 200 that the spelling does lead to the route.
  for (const path of ['/api/settings', '/API/settings', '/Api/SETTINGS/', '/api/settings?x=1']) {
    expect(await send(path), path).toMatchObject({ status: 401 });
    expect(await send(path, { headers: signedIn }), path).toMatchObject({ status: 200 });
  }
});

test('parses JSON bodies and leaves others to their routes', async () => {
  // Ten megabytes are far above the 100 kB that `express.json` accepts by default, and below the
  // 25 MB set here.
  const large = JSON.stringify({ bars: 'x'.repeat(10_000_000) });
  expect((await send('/api/settings', { headers: json }, large)).text).toBe(`{"body":${large}}`);
  expect((await send('/api/settings', { headers: signedIn }, 'a=1')).text).toBe('{"body":"none"}');
  // The JSON parser must leave this body unread, or `express.raw` would find no bytes to count.
  const picture = { headers: { ...signedIn, 'content-type': 'image/png' } };
  expect((await send('/api/picture', picture, '12345')).text).toBe('{"bytes":5}');
});

test('an invalid body and a rejected promise reach the error handler', async () => {
  // The last two are valid JSON, but `express.json` is strict by default and accepts only objects
  // and arrays.
  for (const body of ['{"half":', '"a text"', '7']) {
    const reply = await send('/api/settings', { headers: json }, body);
    expect(reply, body).toEqual({ status: 500, text: '{"failed":"SyntaxError"}' });
  }
  const late = await send('/api/fails', { method: 'GET', headers: signedIn });
  expect(late.text).toBe('{"failed":"RangeError"}');
});

test('an event stream sends events immediately, and reports when its client disconnects', async () => {
  const streams: {
    reply: Response;
    signal: AbortSignal;
    stream: ReturnType<typeof openEventStream>;
  }[] = [];
  application.get('/stream', (_request, reply) => {
    streams.push({ reply, signal: signalOfDisconnect(reply), stream: openEventStream(reply) });
  });
  const open = async () => {
    const outgoing = request({ port, host: '127.0.0.1', path: '/stream' }).end();
    const [reply] = (await once(outgoing, 'response')) as [IncomingMessage];
    // The route has stored its entry before the reply's headers arrive, so the last one belongs to
    // this request as long as streams are opened one after another.
    return { ...streams.at(-1)!, read: reply.setEncoding('utf8') };
  };

  const whole = await open();
  expect(whole.read.headers['content-type']).toBe('text/event-stream');
  whole.stream.send({ text: 'a\nb' });
  // The line break in the text stays escaped; a raw one would end the `data:` line early. The
  // blank line completes the event.
  expect(await once(whole.read, 'data')).toEqual(['data: {"text":"a\\nb"}\n\n']);
  whole.stream.send(1, 'update');
  expect(await once(whole.read, 'data')).toEqual(['event: update\ndata: 1\n\n']);
  whole.stream.end();
  whole.stream.send('too late');
  await once(whole.read, 'end');
  // The connection closes after a complete reply too, and that must not count as a disconnect.
  expect(whole.signal.aborted).toBe(false);
  expect(signalOfDisconnect(whole.reply).aborted).toBe(false);

  const left = await open();
  left.read.destroy();
  // The server learns of the closed connection some time later, so this has to wait.
  await vi.waitFor(() => expect(left.signal.aborted).toBe(true));
  // `close` has already fired and won't come again, so a late call has to look at the reply's
  // state.
  expect(signalOfDisconnect(left.reply).aborted).toBe(true);
  left.stream.send('to nobody');
  left.stream.end();
});
