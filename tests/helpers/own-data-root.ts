/** Gives each test file folders of its own. Runs before it imports the app's modules. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll } from 'vitest';

export const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-data-'));
process.env['QELT_DATA_ROOT'] = dataRoot;
process.env['HOME'] = dataRoot;
afterAll(() => rmSync(dataRoot, { recursive: true, force: true, maxRetries: 10 }));
