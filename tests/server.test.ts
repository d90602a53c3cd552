import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { demoAccount } from '../stand-ins/cloud';
import { hasKeychain, startKeychain } from './helpers/keychain';
import { startServer, type TestServer } from './helpers/server';

const SECRET = 'ALPACA_API_SECRET_KEY';

let server: TestServer;
beforeAll(async () => {
  server = await startServer();
});
afterAll(() => server.stop());

test('anyone on this computer learns that the server runs, and no more', async () => {
  const nobody = { headers: {} };
  for (const address of ['/api/health', '/api/telemetry/config', '/api/market-status']) {
    expect((await server.call(address, nobody)).status, address).toBe(200);
  }
  const refusal = { success: false, error: 'Authentication required.' };
  for (const address of ['/api/settings', '/API/Settings', '/api/auth/me', '/api/none']) {
    expect(await server.call(address, nobody), address).toEqual({ status: 401, body: refusal });
  }
  const forged = { headers: { Authorization: 'Bearer forged' } };
  expect(await server.call('/api/settings', forged)).toEqual({
    status: 401,
    body: { success: false, error: 'Invalid or expired authentication token.' },
  });
  const ofSite = { headers: { Origin: 'https://site.example' } };
  expect(await server.call('/api/health', ofSite)).toMatchObject({ status: 403 });
});

test('the signed-in user is told who they are', async () => {
  expect(await server.call('/api/auth/me')).toEqual({
    status: 200,
    body: {
      success: true,
      user: {
        uid: expect.any(String) as string,
        email: demoAccount.email,
        displayName: demoAccount.name,
        photoURL: null,
        provider: 'google.com',
        emailVerified: true,
      },
    },
  });
});

test.skipIf(!(await hasKeychain()))(
  'a save survives a restart, with its secret in no file and no reply',
  async () => {
    const keychain = await startKeychain();
    const own = await startServer({ env: keychain.env });
    try {
      const values = { SIM_SLIPPAGE_BPS: '7', [SECRET]: 'hunter2-secret' };
      const replies = [await own.call('/api/settings', { method: 'PUT', body: { values } })];
      await own.restart();
      replies.push(await own.call('/api/settings'));

      const shown = { value: '••••••••', effectiveValue: '••••••••', isSaved: true };
      expect(replies[1]).toMatchObject({
        status: 200,
        body: {
          fields: expect.arrayContaining([
            expect.objectContaining({ key: 'SIM_SLIPPAGE_BPS', effectiveValue: '7' }),
            expect.objectContaining({ key: SECRET, ...shown }),
          ]) as unknown[],
        },
      });
      const written = readdirSync(own.folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'latin1'));
      expect(written.join('\n')).toContain('SIM_SLIPPAGE_BPS=7');
      const told = [...written, JSON.stringify(replies), own.getOutput()].join('\n');
      expect(told).not.toContain('hunter2');
    } finally {
      await own.stop();
      await keychain.stop();
    }
  },
);
