/** Gives each test file folders of its own. Runs before it imports the app's modules. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll } from 'vitest';

export const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-data-'));
process.env['QELT_DATA_ROOT'] = dataRoot;
process.env['HOME'] = dataRoot;
afterAll(() => {
  rmSync(dataRoot, { recursive: true, force: true, maxRetries: 10 });
  // Services may outlive their tests. A message on its way while the process ends fails the run.
  const ignore = () => undefined;
  Object.assign(console, { info: ignore, warn: ignore, error: ignore });
});
