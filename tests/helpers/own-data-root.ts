/**
 * Gives this process folders of its own, empty for each test file. Runs before the app's modules
 * are imported, which read the variables once.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, vi } from 'vitest';

export const dataRoot = path.join(tmpdir(), `nimbrel-data-${process.pid}`);
const remove = () => rmSync(dataRoot, { recursive: true, force: true, maxRetries: 10 });

remove();
mkdirSync(dataRoot);
process.env['QELT_DATA_ROOT'] = dataRoot;
process.env['HOME'] = dataRoot;
afterAll(() => {
  remove();
  // Services may outlive their tests. A message on its way while the process ends fails the run.
  for (const method of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockReturnValue();
  }
});
