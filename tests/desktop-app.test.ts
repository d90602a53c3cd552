/** The built desktop process as it is started, with its server and a real window. */
import { readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startDesktopApp } from './helpers/desktop-app';
import { startDisplay } from './helpers/display';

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

test('a second copy joins the server of the first, which outlives it', async () => {
  const first = await startDesktopApp({ env: display.env });
  const page = await first.join();
  const second = await startDesktopApp({ env: { ...display.env, PORT: String(first.port) } });
  try {
    expect(
      await page.evaluate(`Promise.all([
        nimbrelUpdater.getAppVersion(),
        nimbrelIdle.getState().then(({ status }) => status),
        nimbrelTelemetry.getConfig().then(({ environment }) => environment),
      ])`),
    ).toEqual(['0.1.0', 'active', 'development']);

    await second.join();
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

test.runIf(process.platform === 'linux')('a start that fails says why in a box', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-box-'));
  const shown = path.join(folder, 'shown');
  // In place of the system's command for boxes: nobody is here to close one.
  const script = `#!/bin/sh\nprintf '%s\\n' "$@" > '${shown}'\n`;
  writeFileSync(path.join(folder, 'zenity'), script, { mode: 0o700 });
  const PATH = `${folder}:${process.env['PATH']}`;
  const app = await startDesktopApp({ env: { ...display.env, PATH, PORT: '70000' } });
  try {
    await app.ended;
    const text = readFileSync(shown, 'utf8');
    expect(text).toContain('--error\n--title=Nimbrel could not start\n');
    expect(text).toContain('PORT must be an integer port between 1 and 65535.');
  } finally {
    await app.stop();
    await rm(folder, { recursive: true });
  }
});
