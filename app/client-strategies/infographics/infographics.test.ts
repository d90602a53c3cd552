import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../../tests/helpers/wait-timeout';
import { installAgentToolStandIns, type AgentToolStandIns } from '../../../stand-ins/agent-tools';
import { APP_DATA_ROOT } from '../../python-runtime';
import { runCodexStrategyInfographic } from './generate';
import {
  deleteInfographic,
  findInfographicFile,
  isInfographicName,
  GENERATED_INFOGRAPHIC_DIR,
  slugifyStrategyName,
} from './files';

let tools: AgentToolStandIns;
beforeAll(() => {
  mkdirSync(GENERATED_INFOGRAPHIC_DIR, { recursive: true });
  tools = installAgentToolStandIns();
  for (const [name, value] of Object.entries(tools.env)) vi.stubEnv(name, value);
});
afterEach(() => tools.behave('codex'));
afterAll(() => {
  vi.unstubAllEnvs();
  tools.stop();
});

const inFolder = (name: string) => path.join(GENERATED_INFOGRAPHIC_DIR, name);
const config = { timeoutMs: WAIT_TIMEOUT_MS, model: 'some-model', reasoningEffort: 'high' };

function draw(
  name: string,
  prompt = `Save image to: ${inFolder(name)}`,
  timeoutMs = WAIT_TIMEOUT_MS,
) {
  return runCodexStrategyInfographic({
    prompt,
    outputPath: inFolder(name),
    config: { ...config, timeoutMs },
  });
}

test('runs Codex in the data folder with the configured options', async () => {
  expect(await draw('one.png')).toEqual({
    imagePath: inFolder('one.png'),
    finalMessage: expect.stringContaining('saved') as string,
  });
  const { args, folder, variables } = tools.readCalls().at(-1)!;
  const answerFile = args[args.indexOf('-o') + 1]!;
  expect(args.join(' ')).toBe(
    `exec --skip-git-repo-check --ephemeral --sandbox workspace-write -o ${answerFile} -m some-model -c model_reasoning_effort="high" -`,
  );
  expect(folder).toBe(APP_DATA_ROOT);
  expect(variables).toContain('QELT_DATA_ROOT');
  expect(path.dirname(answerFile)).toContain('strategy-infographic-codex-');
  expect(() => readdirSync(path.dirname(answerFile))).toThrow('ENOENT');
});

test('finds an image that Codex saved under another name, but no older one or one of another run', async () => {
  writeFileSync(inFolder('old.png'), '');
  utimesSync(inFolder('old.png'), new Date(0), new Date(0));
  await draw('other-run.png');
  await expect(draw('two.png', 'Say hello.')).rejects.toThrow(
    `Codex completed but did not create an image at ${inFolder('two.png')}.`,
  );
  const drawing = await draw('three.png', `Save image to: ${inFolder('Own_name.webp')}`);
  expect(drawing.imagePath).toBe(inFolder('Own_name.webp'));
});

test('rejects when Codex fails, times out or cannot start, even if the file exists', async () => {
  writeFileSync(inFolder('there.png'), '');
  tools.behave('codex', 'rate-limit');
  await expect(draw('there.png')).rejects.toThrow(
    /^Codex infographic generation failed with exit code 1\. Codex: You have hit your usage limit/,
  );
  tools.behave('codex', 'hang');
  await expect(draw('there.png', undefined, 1500)).rejects.toThrow(
    'Codex infographic generation timed out after 2s.',
  );
  vi.stubEnv('QELT_CODEX_CLI', path.join(APP_DATA_ROOT, 'public'));
  await expect(draw('there.png')).rejects.toThrow('Failed to start Codex CLI: ');
  vi.stubEnv('QELT_CODEX_CLI', tools.env.QELT_CODEX_CLI);
});

test.each([
  [{ imagePath: 'FOLDER/a.png' }, 'a.png'],
  [{ imagePath: '/etc/a.png', filename: 'b.png' }, 'b.png'],
  [{ imagePath: 'FOLDER/../a.png', filename: '../a.png', publicPath: '/x/c%20d.png' }, undefined],
  [{ filename: '.hidden.png', publicPath: '/src/images/generated/c.webp' }, 'c.webp'],
  [{ publicPath: '/%E0%A4%A', imageUrl: 'http://127.0.0.1/x/d.jpg?v=1' }, 'd.jpg'],
  [{ imageUrl: 'http://127.0.0.1/x/..%2F..%2Fd.jpg' }, undefined],
  [{ imagePath: 'FOLDER' }, undefined],
])('the file of the infographic %j is %s', (infographic, name) => {
  const given = JSON.parse(
    JSON.stringify(infographic).replace('FOLDER', GENERATED_INFOGRAPHIC_DIR),
  ) as object;
  expect(findInfographicFile(given)).toBe(name && inFolder(name));
});

test('deletes the infographic of a strategy, but no file outside the folder', async () => {
  const outside = path.join(APP_DATA_ROOT, 'mine.png');
  writeFileSync(outside, '');
  writeFileSync(inFolder('gone.png'), '');
  const strategyWith = (infographic: object) => ({ id: 'a', infographic }) as never;
  expect(await deleteInfographic(strategyWith({ imagePath: outside }))).toBe(false);
  expect(await deleteInfographic(strategyWith({ filename: 'gone.png' }))).toBe(true);
  expect(await deleteInfographic(strategyWith({ filename: 'gone.png' }))).toBe(false);
  expect(readdirSync(APP_DATA_ROOT)).toContain('mine.png');
});

test('builds file names from strategy names, and accepts only image names', () => {
  expect(slugifyStrategyName('  RSI  Bounce / v2!')).toBe('rsi-bounce-v2');
  expect(slugifyStrategyName('!?')).toBe('strategy');
  expect(slugifyStrategyName('x'.repeat(99))).toHaveLength(80);
  const names = ['a-1.png', 'A_b.JPEG', '.a.png', 'a/b.png', 'a.gif', 'a.png\n'];
  expect(names.filter(isInfographicName)).toEqual(['a-1.png', 'A_b.JPEG']);
});
