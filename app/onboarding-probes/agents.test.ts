import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createHttpApplication } from '../platform/http-application';
import { closeNow, listenOnLoopback } from '../platform/listening';
import { answerApiErrors } from '../server-core';
import { probeAgent } from './agent-probes';
import { registerAgentRoutes } from './agent-routes';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-agents-'));
const { application, httpServer } = createHttpApplication();
let url: string;

beforeAll(async () => {
  registerAgentRoutes(application);
  application.use(answerApiErrors(() => {}));
  url = `http://127.0.0.1:${await listenOnLoopback(httpServer, 0)}/api/onboarding/ai-agents`;
});
afterEach(() => void vi.unstubAllEnvs());
afterAll(async () => {
  await closeNow(httpServer);
  rmSync(folder, { recursive: true });
});

function stubTool(variable: string, lines: string, interpreter = '/bin/sh'): void {
  const file = path.join(folder, variable);
  writeFileSync(file, `#!${interpreter}\n${lines}\n`, { mode: 0o700 });
  vi.stubEnv(variable, file);
}

async function post(address: string) {
  const reply = await fetch(`${url}/${address}`, { method: 'POST' });
  return [reply.status, await reply.json()] as const;
}

test('lists each tool with its version, or why it doesn’t run', async () => {
  stubTool('QELT_CLAUDE_CLI', 'printf "\\n 2.1.0 \\r\\nmore\\n" >&2');
  stubTool('QELT_CODEX_CLI', 'exit 3');
  stubTool('QELT_ANTIGRAVITY_CLI', '', '/no/such/interpreter');
  expect(await (await fetch(url)).json()).toMatchObject({
    success: true,
    agents: [
      { agent: 'claude', label: 'Claude Code', status: 'ok', version: '2.1.0' },
      { agent: 'codex', status: 'hard_fail', error: 'Exited with code 3.' },
      { agent: 'gemini', status: 'hard_fail', error: expect.stringContaining('ENOENT') as string },
    ],
  });
});

test('times out on a hanging tool, even if its child keeps the output open', async () => {
  stubTool('QELT_CODEX_CLI', 'sleep 60 & sleep 60');
  expect(await probeAgent('codex', 200)).toMatchObject({ error: 'Timed out after 200ms.' });
});

test('accepts an agent id in any case, but no inherited property name', async () => {
  stubTool('QELT_CODEX_CLI', 'echo "not signed in"; exit 1');
  expect(await post('%20Codex/test')).toMatchObject([
    200,
    { success: false, agent: { agent: 'codex', error: 'not signed in' } },
  ]);
  const error = 'Unknown AI agent: constructor';
  expect(await post('constructor/test')).toEqual([
    200,
    { success: false, agent: { agent: 'constructor', status: 'hard_fail', error } },
  ]);
  expect(await post('constructor/install')).toEqual([404, { success: false, error }]);
});

test('the demo opens no installer, and says why', async () => {
  vi.stubEnv('NIMBREL_DEMO', '1');
  expect(await post('claude/install')).toMatchObject([
    400,
    { error: expect.stringContaining('The demo installs nothing') as string },
  ]);
});
