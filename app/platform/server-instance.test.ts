/*
 * Plays the part of another server with two real objects: an idle child process that supplies a
 * living process id, and an HTTP server that answers each request with the instance id `other`.
 * The tests write lock files that combine these, then claim the folder as this process would. They
 * share one temporary folder, so a test has to cope with the lock that the one before it left.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readTextFile, replaceFile, replaceFileSync } from './files';
import { closeNow, listenOnLoopback } from './listening';
import { claimDataFolder, servesFolder } from './server-instance';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-instance-'));
const file = path.join(folder, 'server.lock');
const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
const server = createServer((_request, reply) => reply.end('{"instance":"other"}'));
let port: number;

beforeAll(async () => {
  port = await listenOnLoopback(server, 0);
});
afterAll(async () => {
  other.kill();
  await closeNow(server);
  rmSync(folder, { recursive: true });
});

test('a second server on a data folder is refused', async () => {
  // The process lives and the port replies with the same id, so `isRunning` returns true at its
  // first attempt. The claim throws before it touches the lock, which is why `other` still serves
  // the folder below.
  writeFileSync(file, JSON.stringify({ id: 'other', pid: other.pid, port }));
  await expect(claimDataFolder(folder, 5020)).rejects.toThrow(
    `Nimbrel is already running on port ${port} with the data folder ${folder}.`,
  );
  expect(servesFolder('other', folder)).toBe(true);
});

// Each case leaves the loop another way: unreadable text is removed after one pause, our own
// process id counts as dead before the port is asked, and for `crashed` the port replies `other`.
test.each([
  ['cut off by a full disk', ''],
  ['with our own process id, as in a restarted container', { id: 'other', pid: process.pid }],
  ['whose process id belongs to another program now', { id: 'crashed', pid: other.pid }],
])('a lock %s is no obstacle', async (_case, lock) => {
  // The port is added here because the table above is built before `beforeAll` has set it.
  writeFileSync(file, lock === '' ? '' : JSON.stringify(Object.assign(lock, { port })));
  const id = await claimDataFolder(folder, 5020);
  expect(servesFolder(id, folder)).toBe(true);
});

test('a data folder that vanishes is an error, not an empty one, until it is back', async () => {
  await claimDataFolder(folder, 5020);
  const list = path.join(folder, 'data', 'list.json');
  expect(await readTextFile(list)).toBeNull();
  await replaceFile(list, '[1]');

  renameSync(folder, `${folder}-unmounted`);
  await expect(readTextFile(list)).rejects.toThrow(`The data folder ${folder} is missing.`);
  await expect(replaceFile(list, '[]')).rejects.toThrow('is missing');
  expect(() => replaceFileSync(list, '[]')).toThrow('is missing');
  // The failed writes must not have created the folder anew: an empty one would pass for the real
  // one, and stand in the way of the rename below.
  expect(existsSync(folder)).toBe(false);

  renameSync(`${folder}-unmounted`, folder);
  expect(await readTextFile(list)).toBe('[1]');
});
