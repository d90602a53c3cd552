/*
 * Expects the app folder to be the parent of the nearest `dist` or `platform`, at or above the
 * start folder.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { findAppRoot } from './app-root';

// In the desktop case, `desktop` matches neither name, so the search climbs to `dist` and returns
// `/code/nimbrel/app`.
test.each([
  ['source', '/code/nimbrel/app/platform', '/code/nimbrel/app'],
  ['the built server', '/dist/nimbrel/app/dist', '/dist/nimbrel/app'],
  ['the built desktop process', '/code/nimbrel/app/dist/desktop', '/code/nimbrel/app'],
  ['a package', '/opt/Nimbrel/resources/app.asar/dist', '/opt/Nimbrel/resources/app.asar'],
])('finds the app folder from %s', (_, folder, expected) => {
  expect(findAppRoot(path.normalize(folder))).toBe(path.normalize(expected));
});

test('names a file outside any app folder', () => {
  expect(() => findAppRoot('/somewhere/else')).toThrow('/somewhere/else');
  expect(findAppRoot()).toBe(path.resolve(import.meta.dirname, '..'));
});
