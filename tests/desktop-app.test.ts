/** The built desktop process with its server and a real window. */
import { readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest';
import { closeNow, listenOnLoopback } from '../app/platform/listening';
import { startDesktopApp } from './helpers/desktop-app';
import { startDisplay } from './helpers/display';
import { testOnDisplay as test } from './helpers/test-tools';

/** The only system where a script can replace the error box. */
const testOnLinux = process.platform === 'linux' ? test : test.skip;

let display: Awaited<ReturnType<typeof startDisplay>>;
beforeAll(async () => {
  display = await startDisplay();
});
afterAll(() => display.stop());

const isServed = (origin: string) =>
  fetch(`${origin}/api/health`).then(
    ({ ok }) => ok,
    () => false,
  );

/** Another program that responds on the port. */
async function takePort(): Promise<string> {
  const other = createServer((_request, reply) => reply.writeHead(404).end());
  onTestFinished(() => closeNow(other));
  return String(await listenOnLoopback(other, 0));
}

test('a second copy uses the server of the first, and keeps running without it', async () => {
  const first = await startDesktopApp({ env: display.env });
  const page = await first.join();
  const PORT = String(first.port);
  const second = await startDesktopApp({
    env: { ...display.env, PORT, QELT_DATA_ROOT: first.folder },
  });
  try {
    expect(
      await page.evaluate(`Promise.all([
        nimbrelUpdater.getAppVersion(),
        nimbrelIdle.getState().then(({ status }) => status),
        nimbrelTelemetry.getConfig().then(({ environment }) => environment),
      ])`),
    ).toEqual(['0.1.0', 'active', 'development']);

    // The strategies run in the first.
    const copies = [page, await second.join()];
    expect(
      await Promise.all(copies.map((one) => one.evaluate('nimbrelShell.runsServer()'))),
    ).toEqual([true, false]);
    expect(await second.closeWindow()).toBe(0);
    expect(second.getOutput()).not.toContain('Stopping Nimbrel desktop app.');
    expect(await isServed(first.origin)).toBe(true);

    expect(await first.closeWindow()).toBe(0);
    expect(first.getOutput()).toContain('Stopping Nimbrel desktop app.');
    expect(await isServed(first.origin)).toBe(false);
  } finally {
    await second.stop();
    await first.stop();
  }
});

testOnLinux.each([
  ['can be none', async () => '70000', 'PORT must be an integer port between 1 and 65535.'],
  ['is taken', takePort, 'is in use by another program.'],
])(
  'on a port that %s, the start fails and a box explains why',
  async (_case, choosePort, reason) => {
    const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-box-'));
    const shown = path.join(folder, 'shown');
    // Replaces the system's command for message boxes, because nobody is here to close one.
    const script = `#!/bin/sh\nprintf '%s\\n' "$@" > '${shown}'\n`;
    writeFileSync(path.join(folder, 'zenity'), script, { mode: 0o700 });
    const PATH = `${folder}:${process.env['PATH']}`;
    const app = await startDesktopApp({ env: { ...display.env, PATH, PORT: await choosePort() } });
    try {
      expect(await app.ended).toBe(1);
      const text = readFileSync(shown, 'utf8');
      expect(text).toContain('--error\n--title=Nimbrel could not start\n');
      expect(text).toContain(reason);
    } finally {
      await app.stop();
      await rm(folder, { recursive: true });
    }
  },
);
