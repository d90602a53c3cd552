/**
 * Import it before the app's modules to give them temporary folders: `await vi.hoisted(() =>
 * import('…/own-data-root'));`
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll } from 'vitest';

export const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-data-'));
process.env['QELT_DATA_ROOT'] = dataRoot;
process.env['HOME'] = dataRoot;
afterAll(() => rmSync(dataRoot, { recursive: true }));
