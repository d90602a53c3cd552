import { afterEach, expect, test, vi } from 'vitest';
import { readServerConfig } from './config';

afterEach(() => vi.unstubAllEnvs());

test('a packaged app admits only its own page, and no local cloud', () => {
  const localCloud = {
    url: 'http://127.0.0.1:9099',
    firebaseOptions: { apiKey: 'key', authDomain: 'domain', projectId: 'project', appId: 'app' },
    googleClientId: 'client',
    googleCredentialUrl: 'http://127.0.0.1:9099/google-credential',
  };
  vi.stubEnv('PORT', '5021');
  vi.stubEnv('NIMBREL_LOCAL_CLOUD', JSON.stringify({ ...localCloud, googleClientSecret: 'x' }));
  vi.stubEnv('NIMBREL_IS_PACKAGED', '0');
  expect(readServerConfig()).toEqual({ port: 5021, pagePorts: [5021, 3020], localCloud });
  vi.stubEnv('NIMBREL_IS_PACKAGED', '1');
  expect(readServerConfig()).toEqual({ port: 5021, pagePorts: [5021], localCloud: null });
});
