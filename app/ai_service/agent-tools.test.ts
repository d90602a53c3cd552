/*
 * Checks command lookup and Gemini argument building against an invented machine, so the results
 * don't depend on the tools installed on the computer that runs the tests. The lookup tests list
 * the files that exist and the environment variables that are set, then compare the command found.
 * The argument tests call pure functions and compare names and order exactly.
 */
import { describe, expect, it } from 'vitest';
import {
  buildGeminiCliPromptArgs,
  normalizeGeminiCliModel,
  resolveCliCommand,
  resolveGeminiCliCommand,
} from './agent-tools';
import type { Machine } from '../platform/search-path';

function machineWith(
  files: string[],
  env: NodeJS.ProcessEnv = {},
  platform: NodeJS.Platform = 'linux',
): Machine {
  const homeFolder = platform === 'win32' ? 'C:\\Users\\me' : '/home/me';
  // A file exists only if its exact path is listed, so an unexpected candidate is never found by
  // accident.
  return { platform, env, homeFolder, exists: (file) => files.includes(file) };
}

describe('resolving the command of a tool', () => {
  const allPaths = ['/mine/codex', '/home/me/.local/bin/codex', '/bin/codex'];
  const env = { QELT_CODEX_CLI: '/mine/codex', PATH: '/bin' };

  // Each row drops the file that won in the row before, which proves the order of the candidates
  // and not just that each one works.
  it.each([
    ['the environment variable', allPaths, '/mine/codex'],
    ['its install folder', allPaths.slice(1), '/home/me/.local/bin/codex'],
    ['PATH', allPaths.slice(2), '/bin/codex'],
    ['its bare name if it is not installed', [], 'codex'],
  ])('finds codex through %s', (_source, files, expected) => {
    expect(resolveCliCommand('codex', 'QELT_CODEX_CLI', machineWith(files, env))).toBe(expected);
  });

  // Both files exist, so order alone decides: without a caller's variable QELT_CLAUDE_CODE_CLI
  // comes first, with one that variable does.
  it('supports both variables of Claude Code, and prefers the one given by the caller', () => {
    const machine = machineWith(['/a/claude', '/b/claude'], {
      QELT_CLAUDE_CODE_CLI: '/a/claude',
      QELT_CLAUDE_CLI: '/b/claude',
    });
    expect(resolveCliCommand('claude', undefined, machine)).toBe('/a/claude');
    expect(resolveCliCommand('claude', 'QELT_CLAUDE_CLI', machine)).toBe('/b/claude');
  });

  // PATH isn't set here, so claude must be found through a folder derived from the home folder.
  // The codex setting has no extension, and only the .exe exists.
  it('on Windows, prefers an .exe or .cmd over the shell script of the same name', () => {
    const folder = 'C:\\Users\\me\\AppData\\Roaming\\npm';
    const files = [`${folder}\\claude`, `${folder}\\claude.cmd`, 'D:\\tools\\codex.exe'];
    const machine = machineWith(files, { QELT_CODEX_CLI: 'D:\\tools\\codex' }, 'win32');
    expect(resolveCliCommand('claude', undefined, machine)).toBe(`${folder}\\claude.cmd`);
    expect(resolveCliCommand('codex', 'QELT_CODEX_CLI', machine)).toBe('D:\\tools\\codex.exe');
  });

  // The legacy files do exist, so they are rejected by name and not because they are missing.
  it.each([
    ['C:\\old\\Gemini.CMD', 'agy'],
    ['"/usr/bin/gemini"', 'agy'],
    ['/opt/agy', '/opt/agy'],
  ])('ignores the legacy gemini CLI: QELT_GEMINI_CLI=%s resolves to %s', (command, expected) => {
    const machine = machineWith([command], { QELT_GEMINI_CLI: command });
    expect(resolveGeminiCliCommand(machine)).toBe(expected);
    expect(resolveCliCommand('gemini', undefined, machine)).toBe(expected);
  });
});

describe('Gemini arguments', () => {
  it.each([
    ['gemini-3.1-pro', 'Gemini 3.1 Pro (High)'],
    ['Gemini 3.1 Pro (Low)', 'Gemini 3.1 Pro (Low)'],
    ['gemini_3.5_flash medium', 'Gemini 3.5 Flash (Medium)'],
    [' gemini-2.5-pro ', 'gemini-2.5-pro'],
  ])('map the model %s to %s', (model, expected) => {
    expect(normalizeGeminiCliModel(model)).toBe(expected);
  });

  // The blank folder is dropped and 1500 ms is rounded up to 2s. A NaN timeout leaves its flag
  // out, while an empty prompt is still passed.
  it('are in the required order, with the prompt last', () => {
    const options = {
      logFile: '/t/agy.log',
      workspaceDirs: ['/t/a', ' ', '/t/b'],
      timeoutMs: 1500,
    };
    expect(
      buildGeminiCliPromptArgs({ ...options, prompt: 'Hi', model: 'gemini-3.5-flash' }),
    ).toEqual(
      [
        ['--log-file', '/t/agy.log', '--add-dir', '/t/a', '--add-dir', '/t/b'],
        ['--model', 'Gemini 3.5 Flash (High)', '--print-timeout', '2s'],
        ['--dangerously-skip-permissions', '--prompt', 'Hi'],
      ].flat(),
    );
    expect(buildGeminiCliPromptArgs({ prompt: '', timeoutMs: Number.NaN })).toEqual([
      '--dangerously-skip-permissions',
      '--prompt',
      '',
    ]);
  });
});
