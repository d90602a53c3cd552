/** Requests to the server from a page on another local port, in a real browser. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openBrowser } from './helpers/browser';
import { startServer, type TestServer } from './helpers/server';

const site = createServer((_request, reply) => reply.end('<!doctype html><body>'));
const polling = '/socket.io/?EIO=4&transport=polling';

let server: TestServer;
let browser: Browser;

beforeAll(async () => {
  [server, browser] = await Promise.all([startServer(), openBrowser()]);
  await once(site.listen(0, '127.0.0.1'), 'listening');
});
afterAll(async () => {
  await browser.close();
  site.close();
  await server.stop();
});

/** The actual status: the browser hides it from the page and from `response` events. */
async function loadInTag(page: Page, tag: 'img' | 'script', address: string): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Network.enable');
  const status = new Promise<number>((resolve) =>
    devtools.once('Network.responseReceivedExtraInfo', ({ statusCode }) => resolve(statusCode)),
  );
  const source = JSON.stringify(`${server.url}${address}`);
  await page.evaluate(`document.body.append(
    Object.assign(document.createElement('${tag}'), { src: ${source} }))`);
  return status;
}

test.each(['127.0.0.1', 'localhost'])('a page on %s can read nothing', async (host) => {
  const page = await browser.newPage();
  await page.route('**/favicon.ico', (route) => route.abort());
  await page.goto(`http://${host}:${(site.address() as AddressInfo).port}`);
  expect(await loadInTag(page, 'script', `${polling}&j=0`)).toBe(403);
  expect(await loadInTag(page, 'img', polling)).toBe(403);
  expect(await loadInTag(page, 'img', '/api/strategy-backtest/historical-bars/AAPL')).toBe(403);

  // Not even with a valid session id, which would be enough for local programs.
  const opening = await (await fetch(`${server.url}${polling}`)).text();
  const { sid } = JSON.parse(opening.slice(1)) as { sid: string };
  const address = `${server.url.replace('http', 'ws')}/socket.io/?EIO=4&transport=websocket&sid=${sid}`;
  const outcome = await page.evaluate(`new Promise((resolve) => {
    const socket = new WebSocket(${JSON.stringify(address)});
    socket.onopen = socket.onerror = ({ type }) => resolve(type);
  })`);
  expect(outcome).toBe('error');
});
