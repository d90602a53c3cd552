import { expect, it } from 'vitest';
import { resolveApiOrigin } from './api-origin';

const pageAt = (address: string) => new URL(address);

it.each([
  [pageAt('http://127.0.0.1:5020/watchlist'), undefined, 'http://127.0.0.1:5020'],
  [pageAt('http://localhost:3020/'), undefined, 'http://localhost:5020'],
  [pageAt('http://localhost:3020/'), 'http://10.0.0.5:5020/api//', 'http://10.0.0.5:5020'],
  [null, undefined, 'http://localhost:5020'],
])('resolves the API origin for the page %s and the build setting %s', (page, named, expected) => {
  expect(resolveApiOrigin(page, named)).toBe(expected);
});
