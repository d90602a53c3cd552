import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ChromiumWindow } from './chromium-window';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-browser-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test.each([
  { name: 'a browser that ends at once', script: 'echo "Missing X server" >&2; exit 1' },
  { name: 'a browser that can not be started', script: null },
])('$name explains why there is no window', async ({ script }) => {
  const executable = path.join(folder, 'browser');
  if (script) writeFileSync(executable, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  const opening = ChromiumWindow.open(
    {
      title: 'Test',
      width: 800,
      height: 600,
      minWidth: 400,
      minHeight: 300,
      background: '#000000',
      opening: 'at-once',
    },
    {
      executable,
      userDataFolder: folder,
      pageScript: '',
      isPermitted: () => false,
      answer: async () => ({ value: null }),
      onLock: () => undefined,
      warn: () => undefined,
    },
  );
  const reason = script ? 'Missing X server' : 'ENOENT';
  await expect(opening).rejects.toThrow(new RegExp(`browser opened no window.*${reason}`, 's'));
});
