import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../../tests/helpers/wait-timeout';
import { runToCompletion } from '../../platform/run-to-completion';
import type { AiProviderId } from '../../shared/ai-providers';
import { openAgentInstallTerminal } from './terminal';
import { buildWindowsInstaller } from './windows-scripts';

// The user's own search path would find the real `open` and installed tools.
vi.mock('../../python-runtime', () => ({ buildChildProcessEnv: () => env }));
vi.mock('../../ai_service', () => ({}));

let home: string;
let temporary: string;
let env: NodeJS.ProcessEnv;

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'nimbrel-home-'));
  temporary = path.join(home, "it's temporary");
  for (const folder of [temporary, path.join(home, 'bin')]) mkdirSync(folder);
  vi.stubEnv('TMPDIR', temporary);
  env = { HOME: home, PATH: `${home}/bin:/usr/bin:/bin` };
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const stubProgram = (name: string, lines: string) =>
  writeFileSync(path.join(home, 'bin', name), `#!/bin/sh\n${lines}\n`, { mode: 0o700 });
const read = (name: string) => readFileSync(path.join(home, name), 'utf8');

/** A download whose script installs a tool that logs its arguments and runs these lines. */
function stubDownload(executable: string, lines: string): void {
  stubProgram('tool', `echo "[$*]" >> "$HOME/calls"\n${lines}`);
  const install = `mkdir -p ~/.local/bin; cp ~/bin/tool ~/.local/bin/${executable}`;
  stubProgram('curl', `echo '${install}'`);
}

/** Runs the file that Terminal would open. */
async function installOnMac(agent: AiProviderId) {
  stubProgram('open', 'printf %s "$3" > "$HOME/opened"');
  await openAgentInstallTerminal(agent, 'darwin');
  return runToCompletion(read('opened'), [], { env, input: '\n', timeoutMs: WAIT_TIMEOUT_MS });
}

test.each([
  ['claude', 'claude', '[--version] []', 'Claude Code exited before sign-in completed.'],
  ['codex', 'codex', '[--version] [--login] [login] []', 'If Codex opens its normal screen'],
  ['gemini', 'agy', '[--version] [plugin import gemini] []', 'No existing Gemini CLI settings'],
] as const)('%s is installed, checked and signed in on macOS', async (...given) => {
  const [agent, executable, calls, fallback] = given;
  stubDownload(
    executable,
    `case "$1" in --version) ;; '') [ ${agent} != claude ] ;; *) exit 1; esac`,
  );
  const { exitCode, stdout } = await installOnMac(agent);
  expect(read('calls').trim().replaceAll('\n', ' ')).toBe(calls);
  expect(stdout).toContain(fallback);
  expect(stdout).toContain('All set.');
  expect(exitCode).toBe(0);
  expect(readdirSync(temporary)).toEqual([]);
});

test.each(['claude', 'codex', 'gemini'] as const)(
  'a failed download stops the script of %s, even if an older version is installed',
  async (agent) => {
    for (const name of ['claude', 'codex', 'agy']) stubProgram(name, '');
    stubProgram('curl', 'exit 22');
    const { stdout } = await installOnMac(agent);
    expect(stdout).toContain('Installer finished with exit code 22.');
    expect(stdout).not.toContain('is installed');
  },
);

test('a tool that fails its version check isn’t signed in', async () => {
  stubDownload('claude', 'exit 5');
  expect(await installOnMac('claude')).toMatchObject({ exitCode: 5 });
  expect(read('calls')).toBe('[--version]\n');
});

test.each(['claude', 'codex', 'gemini'] as const)(
  'the encoded command of %s decodes to its Windows script',
  async (agent) => {
    stubProgram('powershell.exe', 'printf %s "$5" > "$HOME/statement"');
    expect(await openAgentInstallTerminal(agent, 'win32')).toMatchObject({ shell: 'powershell' });
    const [, encoded = ''] = /'-EncodedCommand','(.+?)'/.exec(read('statement')) ?? [];
    const { command } = buildWindowsInstaller(agent);
    expect(Buffer.from(encoded, 'base64').toString('utf16le')).toBe(command);
  },
);

test('reports a terminal that doesn’t open, and leaves no files behind', async () => {
  stubProgram('open', 'echo "no Terminal" >&2; exit 1');
  await expect(openAgentInstallTerminal('codex', 'darwin')).rejects.toThrow('no Terminal');
  expect(readdirSync(temporary)).toEqual([]);
  await expect(openAgentInstallTerminal('claude', 'linux')).rejects.toMatchObject({
    httpStatus: 400,
    message: 'Claude Code automatic installer is only available on macOS and Windows.',
  });
});
