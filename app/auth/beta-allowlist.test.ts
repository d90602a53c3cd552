import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { listenOnLoopback } from '../platform/listening';
import { createBetaAllowlist, type BetaAllowlistOptions } from './beta-allowlist';

let folder: string;
let lines: string[] = [];
const note = (...texts: unknown[]) => void lines.push(texts.join(' '));
const logger = { info: note, warn: note, error: note };

let answer: RequestListener;
let requests = 0;
const server = createServer((request, response) => {
  requests += 1;
  answer(request, response);
});
let remoteUrl: string;

beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'nimbrel-allowlist-'));
  remoteUrl = `http://127.0.0.1:${await listenOnLoopback(server, 0)}/beta.json`;
});
afterEach(() => {
  lines = [];
  requests = 0;
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});

function write(name: string, content: string): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

const create = (options: BetaAllowlistOptions) =>
  createBetaAllowlist({ envEmails: '', remoteUrl: '', enforcedFlag: false, logger, ...options });

test('the allow-list is enforced by any configured source or by the flag', () => {
  const empty = write('empty.json', '{}');
  expect(create({}).isEnforced()).toBe(false);
  expect(create({ envEmails: ' no-address ' }).isEnforced()).toBe(false);
  for (const options of [
    { enforcedFlag: true },
    { envEmails: 'a@x.example' },
    { filePaths: [empty] },
    { remoteUrl, fetch: null },
  ]) {
    const list = create(options);
    expect(list.isEnforced(), JSON.stringify(options)).toBe(true);
    expect(list.isEmailAllowed('b@x.example')).toBe(false);
    expect(list.isEmailAllowed(null)).toBe(false);
  }
  expect(requests).toBe(0);
});

test('combines the addresses of the environment and of the first readable file', () => {
  const missing = path.join(folder, 'missing.json');
  const broken = write('broken.json', '{"allowedEmails":');
  const good = write('good.json', '{"allowedEmails":[" Carol@X.example ", "nobody", 7, null]}');
  const later = write('later.json', '["late@x.example"]');
  const list = create({
    envEmails: 'a@x.example, B@x.example;\n c@x.example,,',
    filePaths: [missing, broken, good, later],
  });
  const allowed = ['b@X.example ', 'carol@x.example', 'late@x.example', 'nobody', ''];
  expect(allowed.map((address) => list.isEmailAllowed(address))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(list.describe()).toEqual({
    enforced: true,
    envEntries: 3,
    fileEntries: 1,
    remoteUrl: null,
    remoteEntries: null,
  });
  expect(lines).toEqual([
    expect.stringContaining(`Could not read allowlist file ${broken}: `),
    `Loaded 1 allowlisted account(s) from ${good}`,
  ]);
});

test('fetches the remote list in the background, at most once every five minutes', async () => {
  let time = 1_000_000;
  answer = (request, response) => {
    expect(request.headers.accept).toBe('application/json');
    response.end('["a@x.example"]');
  };
  const list = create({ remoteUrl, now: () => time });
  const settled = (count: number) => vi.waitFor(() => expect(lines).toHaveLength(count));
  expect(list.isEmailAllowed('a@x.example')).toBe(false);
  expect(list.describe().remoteEntries).toBeNull();
  await settled(1);
  expect(list.isEmailAllowed('a@x.example')).toBe(true);
  expect(list.describe()).toMatchObject({ remoteUrl, remoteEntries: 1 });

  // A failed refresh keeps the last list and isn't retried before the interval ends.
  answer = (_request, response) => response.writeHead(500).end();
  time += 5 * 60_000 - 1;
  list.isEmailAllowed('a@x.example');
  time += 1;
  list.isEmailAllowed('a@x.example');
  list.isEmailAllowed('a@x.example');
  await settled(2);
  expect(lines[1]).toBe('Remote allowlist refresh failed: HTTP 500');
  expect(list.isEmailAllowed('a@x.example')).toBe(true);
  expect(requests).toBe(2);

  // A valid response without addresses revokes all of them.
  answer = (_request, response) => response.end('"closed"');
  time += 5 * 60_000;
  list.isEmailAllowed('a@x.example');
  await settled(3);
  expect(list.isEmailAllowed('a@x.example')).toBe(false);
  expect(list.describe().remoteEntries).toBe(0);
});
