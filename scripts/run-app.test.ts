/*
 * Checks that runApp starts its shell again for as long as that exits with RELAUNCH_EXIT_CODE. A
 * shell script in a temporary folder takes Electron's place and logs each start.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { RELAUNCH_EXIT_CODE } from '../app/desktop/hosts/relaunch';
import { runApp } from './run-app';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-run-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('restarts an app that asks for it, and returns its last exit code', async () => {
  const log = path.join(folder, 'starts');
  const shell = path.join(folder, 'electron');
  // Logs the port, then counts the lines: starts one and two ask for a relaunch, the third exits
  // with 4.
  writeFileSync(
    shell,
    `#!/bin/sh\necho "$PORT" >> '${log}'\n[ "$(wc -l < '${log}')" -lt 3 ] && exit ${RELAUNCH_EXIT_CODE}\nexit 4\n`,
    { mode: 0o700 },
  );
  // Electron is requested only if a window can be shown, so WAYLAND_DISPLAY names a listening
  // socket.
  const display = path.join(folder, 'display');
  const screen = createServer().listen(display);
  onTestFinished(() => void screen.close());
  const exitCode = await runApp({
    env: { PATH: process.env['PATH'], WAYLAND_DISPLAY: display },
    port: 5999,
    getElectron: async () => shell,
  });
  expect(exitCode).toBe(4);
  expect(readFileSync(log, 'utf8')).toBe('5999\n5999\n5999\n');
});
