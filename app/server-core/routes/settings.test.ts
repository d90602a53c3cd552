import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../../tests/helpers/area-routes';
import { createMemorySecretStore } from '../../../tests/helpers/memory-secret-store';
import { createAppSettings } from '../../app-settings/store';
import { SECRET_VALUE_MASK, type SettingsPayload } from '../../shared/settings';
import { registerSettingsRoutes } from './settings';

const SECRET = 'ALPACA_API_SECRET_KEY';
const saved = 'IB_PORT=7497\nSIM_SLIPPAGE_BPS=5\n';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-settings-'));
const settingsFile = path.join(folder, 'settings.env');
const secretStore = createMemorySecretStore();
const settings = createAppSettings({
  settingsFile,
  projectEnvFile: path.join(folder, '.env'),
  secretStore,
});
const followIbSettings = vi.fn();
const refreshRuntime = vi.fn();
const { call, stop } = await serveRoutes('/api/settings', (application) =>
  registerSettingsRoutes(application, { settings, followIbSettings, refreshRuntime }),
);

afterAll(async () => {
  await stop();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  for (const name of ['BROKER_PROFILE', 'IB_PORT', 'IB_HOST', 'SIM_SLIPPAGE_BPS', SECRET]) {
    vi.stubEnv(name, '');
  }
  writeFileSync(settingsFile, saved);
  secretStore.set(SECRET, 'hunter2');
  settings.applySavedSettingsToEnv();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.resetAllMocks();
});

const save = (body?: object) => call('', body, 'PUT');

test('saving the unchanged form changes nothing and exposes no secret', async () => {
  const loaded = (await call<SettingsPayload>('')).body;
  const values = Object.fromEntries(loaded.fields.map(({ key, value }) => [key, value]));
  expect(values).toMatchObject({ IB_PORT: '7497', [SECRET]: SECRET_VALUE_MASK });

  const { status, body } = await save({ values });
  expect(status).toBe(200);
  expect(body).toEqual({
    success: true,
    savedValues: { IB_PORT: '7497', SIM_SLIPPAGE_BPS: '5', [SECRET]: SECRET_VALUE_MASK },
    settings: loaded,
    restartRequired: false,
  });
  expect(JSON.stringify([loaded, body])).not.toContain('hunter2');
  expect(secretStore.get(SECRET)).toBe('hunter2');
  expect(refreshRuntime).toHaveBeenCalledOnce();
});

test('a save applies immediately, before IB’s connection follows it', async () => {
  const values = { IB_PORT: '4002', SIM_SLIPPAGE_BPS: '7' };
  followIbSettings.mockImplementation(() => expect(process.env).toMatchObject(values));
  expect(await save({ values })).toMatchObject({ status: 200 });
  expect(followIbSettings).toHaveBeenCalledOnce();
});

test.each([
  [undefined, 'values must be a record of settings.'],
  [{}, 'values must be a record of settings.'],
  [{ values: null }, 'values must be a record of settings.'],
  [{ values: [['IB_PORT', '4002']] }, 'values must be a record of settings.'],
  [{ values: { BROKER_PROFILE: 'x' } }, 'Active Broker must be one of: ib, alpaca, simulation.'],
  [{ values: { IB_PORT: '4002abc' } }, 'IB API Port must be a valid number.'],
  [{ values: { IB_PORT: '70000' } }, 'IB_PORT must be an integer port between 1 and 65535.'],
])('%j is rejected and changes nothing', async (body, error) => {
  expect(await save(body)).toEqual({ status: 400, body: { success: false, error } });
  expect(readFileSync(settingsFile, 'utf8')).toBe(saved);
  expect(secretStore.get(SECRET)).toBe('hunter2');
  expect(process.env['IB_PORT']).toBe('7497');
  expect(followIbSettings).not.toHaveBeenCalled();
  expect(refreshRuntime).not.toHaveBeenCalled();
});

test('an empty record clears all settings but the stored secret', async () => {
  const { status, body } = await save({ values: {} });
  expect({ status, values: body['savedValues'] }).toEqual({
    status: 200,
    values: { [SECRET]: SECRET_VALUE_MASK },
  });
  expect(readFileSync(settingsFile, 'utf8')).not.toContain('=');
  // The account in use stays until the next start.
  expect(process.env['IB_PORT']).toBe('7497');
  expect(body['restartRequired']).toBe(true);
});
