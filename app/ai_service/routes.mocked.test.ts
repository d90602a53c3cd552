/*
 * Tests the routes on a service whose clock and random bytes are fixed, so that the expectations
 * can spell out ids and timestamps. The Claude command is a file that can't be executed: each run
 * fails at once, yet leaves a record for the routes to return. Both tests share the service, so
 * the record of the first still exists in the second.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../tests/helpers/area-routes';
import { registerAiServiceRoutes } from './routes';
import { AiIntegrationService } from './service';
import type { AiRunRecord } from './types';

vi.mock('node:crypto', async (getOriginal) => ({
  ...(await getOriginal<object>()),
  // Becomes the last part of each run id. The other functions of the module stay real.
  randomBytes: () => Buffer.from('00c0ffee', 'hex'),
}));

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-ai-routes-'));
/**
 * Months count from 0, so this is 5 January 2026. In base 36, the milliseconds read `mk19c0g0`,
 * the middle part of the id below.
 */
let now = Date.UTC(2026, 0, 5, 14, 30);
const service = new AiIntegrationService({
  runLogFile: path.join(folder, 'runs.jsonl'),
  now: () => now,
});
let routes: Awaited<ReturnType<typeof serveRoutes>>;

beforeAll(async () => {
  // Fails to start, which is enough to create a record.
  const command = path.join(folder, 'claude');
  writeFileSync(command, 'no program');
  vi.stubEnv('QELT_CLAUDE_CLI', command);
  routes = await serveRoutes('/api/ai', (application) =>
    registerAiServiceRoutes(application, service),
  );
});
afterAll(async () => {
  await routes.stop();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/**
 * Swallows the expected rejection, so that tests can simply wait for the record.
 */
const ask = () => service.runPrompt({ provider: 'claude', prompt: '1+1' }).catch(() => undefined);

test('returns a run by id once it has started, and 404 for an unknown id', async () => {
  const id = 'airun_mk19c0g0_00c0ffee';
  // Not awaited yet: `runPrompt` stores the record before it first waits, so `getRun` finds it
  // right away.
  const ended = ask();
  expect(service.getRun(id)).toMatchObject({ id, status: 'running', completedAt: null });
  expect(service.listRuns()).toEqual([]);
  await ended;
  expect(await routes.call(`/runs/${id}`)).toMatchObject({
    status: 200,
    body: { success: true, run: { id, status: 'failed', completedAt: '2026-01-05T14:30:00.000Z' } },
  });
  expect(await routes.call('/runs/airun_none')).toEqual({
    status: 404,
    body: { success: false, error: 'AI run not found' },
  });
});

test('lists up to 100 ended runs, newest first, within the requested limit', async () => {
  // One run more than the service keeps, so that `limit=500` has to stop at 100.
  for (let count = 0; count < 101; count += 1) {
    now += 1000;
    await ask();
  }
  const newest = new Date(now).toISOString();
  // 0 and text that isn't a number give the default of 25, while -5 is a usable number and is
  // raised to 1.
  const limits = { '': 25, '?limit=abc': 25, '?limit=0': 25, '?limit=-5': 1, '?limit=500': 100 };
  for (const [query, count] of Object.entries(limits)) {
    const runs = (await routes.call(`/runs${query}`)).body['runs'] as AiRunRecord[];
    expect([query, runs.length, runs[0]?.createdAt]).toEqual([query, count, newest]);
  }
  const { body } = await routes.call('/service/capabilities');
  expect(body['recentRuns']).toHaveLength(10);
  expect(body).toMatchObject({
    success: true,
    providers: ['codex', 'claude', 'gemini'],
    capabilities: { 'company.description': { providers: ['codex'], output: 'text' } },
  });
});
