import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { APP_ROOT } from '../python-runtime';
import { readAuthConfig, readFirebaseConfig } from './index';

const folder = mkdtempSync(path.join(os.tmpdir(), 'nimbrel-auth-'));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test('uses the first valid configuration file; a project id in the environment takes precedence', () => {
  const warnings: string[] = [];
  const logger = {
    info: () => undefined,
    warn: (message: string) => void warnings.push(message),
    error: () => undefined,
  };
  const file = (name: string, content: string) => {
    writeFileSync(path.join(folder, name), content);
    return path.join(folder, name);
  };
  const broken = file('broken.json', '{');
  const nothing = file('nothing.json', 'null');
  const good = file('good.json', '{"projectId":"from-file","project_id":5,"other":1}');
  const missing = path.join(folder, 'missing.json');

  const candidates = [missing, broken, nothing, good];
  expect(readFirebaseConfig(candidates, logger)).toEqual({ projectId: 'from-file' });
  expect(warnings).toEqual([
    `Could not read Firebase config from ${broken}:`,
    `Could not read Firebase config from ${nothing}:`,
  ]);
  expect(readFirebaseConfig([missing])).toEqual({});

  vi.stubEnv('FIREBASE_CONFIG_FILE', good);
  vi.stubEnv('FIREBASE_PROJECT_ID', ' ');
  vi.stubEnv('VITE_FIREBASE_PROJECT_ID', '');
  expect(readAuthConfig()).toMatchObject({
    projectId: 'from-file',
    firebase: { projectId: 'from-file' },
  });
  vi.stubEnv('VITE_FIREBASE_PROJECT_ID', 'from-page-build');
  expect(readAuthConfig().projectId).toBe('from-page-build');
  vi.stubEnv('FIREBASE_PROJECT_ID', 'from-environment');
  vi.stubEnv('BETA_ALLOWLIST_FILE', '/lists/beta.json');
  const { projectId, betaAllowlistFiles } = readAuthConfig();
  expect(projectId).toBe('from-environment');
  const besideTheApp = path.join(APP_ROOT, 'beta-allowlist.json');
  expect(betaAllowlistFiles).toEqual(['/lists/beta.json', besideTheApp, besideTheApp]);
});
