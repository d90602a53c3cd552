/*
 * Checks over a real HTTP connection that a record with a generated list arrives as complete JSON,
 * that other work gets its turn while it is sent, and which failures reach the caller. Both tests
 * add their own route to a fresh server on a free loopback port, then fetch from it.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createHttpApplication } from './http-application';
import { listenOnLoopback } from './listening';
import { sendLongJson } from './long-json';

let http: ReturnType<typeof createHttpApplication>;
let url: string;
beforeEach(async () => {
  http = createHttpApplication();
  url = `http://127.0.0.1:${await listenOnLoopback(http.httpServer, 0)}`;
});
afterEach(() => {
  http.httpServer.closeAllConnections();
  http.httpServer.close();
});

function* count(to: number) {
  for (let number = 0; number < to; number += 1) yield { number, text: 'שלום "x"' };
}

test('a long response is valid JSON, and doesn’t block the event loop', async () => {
  let turns = 0;
  http.application.get('/', async (_request, reply) => {
    let isSent = false;
    const sent = sendLongJson(reply, {
      success: true,
      nothing: null,
      unknown: undefined,
      nested: { list: [1] },
      empty: [],
      items: count(50_000),
    }).finally(() => (isSent = true));
    // Counts the turns of the event loop until the response is sent; serializing in one go would
    // leave almost none.
    for (; !isSent; turns += 1) await yieldToEventLoop();
    await sent;
  });
  const reply = await fetch(url);
  expect(reply.headers.get('content-type')).toContain('application/json');
  expect(await reply.json()).toEqual({
    success: true,
    nothing: null,
    nested: { list: [1] },
    empty: [],
    items: [...count(50_000)],
  });
  // The items make some 1.8 million characters, so about seven full parts of 250,000, with a yield
  // after each.
  expect(turns).toBeGreaterThan(5);
});

test('a disconnected client is no error, but an exception in the list is', async () => {
  const ends: Promise<unknown>[] = [];
  function* fail() {
    yield 1;
    throw new Error('A fault.');
  }
  http.application.get('/:items', async (request, reply) => {
    const items = request.params.items === 'fault' ? fail() : count(Infinity);
    // Turns a rejection into a value, so the handler ends normally and the test can inspect it:
    // undefined means success.
    ends.push(sendLongJson(reply, { items }).catch((error: unknown) => error));
    await ends.at(-1);
  });
  const { body } = await fetch(`${url}/endless`);
  await body?.cancel();
  expect(await ends[0]).toBeUndefined();
  await expect(fetch(`${url}/fault`).then((reply) => reply.text())).rejects.toThrow();
  expect(await ends[1]).toEqual(new Error('A fault.'));
});
