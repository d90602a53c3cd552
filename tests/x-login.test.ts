/** The sign-in to X in a real window. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { installAgentToolStandIns } from '../stand-ins/agent-tools';
import { startNewsStandIn } from '../stand-ins/news';
import { joinWindow, writeBrowserWithPort } from './helpers/browser-with-port';
import { startDisplay } from './helpers/display';
import { findFreePort } from './helpers/free-port';
import { startServer } from './helpers/server';
import { testOnDisplay as test } from './helpers/test-tools';

test('a closed window saves nothing, and a sign-in survives a restart', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-x-login-'));
  const [display, news, port] = await Promise.all([
    startDisplay(),
    startNewsStandIn(),
    findFreePort(),
  ]);
  const agents = installAgentToolStandIns();
  const NIMBREL_BROWSER = writeBrowserWithPort(folder, port);
  const server = await startServer({
    env: { ...display.env, ...news.environment, ...agents.env, NIMBREL_BROWSER },
  });
  onTestFinished(async () => {
    await server.stop();
    await Promise.all([display.stop(), news.stop()]);
    agents.stop();
    rmSync(folder, { recursive: true });
  });
  const post = (action: string) =>
    server.call(`/api/realtime-news-feed/${action}`, { method: 'POST', body: {} });
  const findWindow = () => vi.waitFor(() => joinWindow(port, news.url));

  const abandoned = post('x-login');
  await (await findWindow()).close();
  expect(await abandoned).toMatchObject({
    status: 409,
    body: { code: 'x_login_required', setup: { state: 'needs_login', lastLoginAt: null } },
  });

  const login = post('x-login');
  // The window may close before the click is confirmed.
  await (await findWindow()).getByRole('link').click({ noWaitAfter: true });
  const connected = { status: 200, body: { setup: { state: 'connected', xSourceCount: 3 } } };
  expect(await login).toMatchObject(connected);

  await server.restart();
  expect(await post('refresh')).toMatchObject(connected);
});
