/*
 * Calls `findBrowser` with invented machines on which a single file exists, so the result doesn't
 * depend on the computer that runs the tests.
 */
import { expect, test } from 'vitest';
import { findBrowser } from './find-browser';

/**
 * On drive D, so that it is found only through the environment variable.
 */
const edge = 'D:\\Programs (x86)\\Microsoft\\Edge\\Application\\msedge.exe';

test.each<[string, NodeJS.Platform, NodeJS.ProcessEnv, installed: string, string | null]>([
  // The letter case that Windows gives the variable, which a copied environment keeps.
  ['Edge on Windows', 'win32', { 'ProgramFiles(x86)': 'D:\\Programs (x86)' }, edge, edge],
  ['one on the search path', 'linux', { PATH: '/bin:/opt' }, '/opt/chromium', '/opt/chromium'],
  [
    'the chosen one',
    'linux',
    { PATH: '/bin', NIMBREL_BROWSER: '/my/chrome' },
    '/my/chrome',
    '/my/chrome',
  ],
  [
    'none but the chosen one',
    'linux',
    { PATH: '/bin', NIMBREL_BROWSER: 'none' },
    '/bin/chromium',
    null,
  ],
])('finds %s', (_case, platform, env, installed, expected) => {
  const machine = {
    platform,
    env,
    homeFolder: '/home/me',
    // In the last case `/bin/chromium` exists, but `none` is taken as the sole path to try.
    exists: (file: string) => file === installed,
  };
  expect(findBrowser(machine)).toBe(expected);
});
