/** System programs are replaced by scripts of the same name. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { showSystemBox } from './system-box';
import { openWithSystem } from './system-open';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-system-'));
  // The folder comes first in the path, so a script in it wins over an installed program of that
  // name.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

function play(program: string, script: string): void {
  writeFileSync(path.join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o700 });
}

describe.runIf(process.platform === 'linux')('on Linux', () => {
  test('opens an address without passing on our secrets, or reports the rejection', async () => {
    vi.stubEnv('ALPACA_API_SECRET_KEY', 'hunter2');
    // The script's exit code is the result of this comparison. A secret that reached the child
    // would be appended to the address and make it fail, as the different address does below. The
    // single quotes keep `$HOME` literal.
    play('xdg-open', `[ "$1$ALPACA_API_SECRET_KEY" = 'https://site.example/?a=1&b=$HOME' ]`);
    await openWithSystem('https://site.example/?a=1&b=$HOME');
    await expect(openWithSystem('https://other.example/')).rejects.toThrow('could not open');
  });

  test('a browser that stays in the foreground counts as opened', async () => {
    // Outlasts the two seconds that `openWithSystem` waits for an exit, so its timeout decides.
    play('xdg-open', 'exec sleep 4');
    await openWithSystem('https://site.example/');
  });

  test('a box resolves when closed, and rejects if it couldn’t be shown', async () => {
    const box = { kind: 'error', title: 'Title', text: 'Text', button: 'Close' } as const;
    // Both scripts exit with 1, so only the text on stderr separates a closed box from a missing
    // display.
    play('zenity', 'echo "Gtk-WARNING: no theme" >&2; exit 1');
    await showSystemBox(box);
    play('zenity', 'echo "cannot open display: :9" >&2; exit 1');
    await expect(showSystemBox(box)).rejects.toThrow('cannot open display');
  });
});
