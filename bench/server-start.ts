/**
 * Time from the start of the built server to its first response, with no provider, broker or
 * account configured.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { performance } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { findFreePort } from '../tests/helpers/free-port';

const RUNS = 5;

const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const port = await findFreePort();
const env = { PATH: process.env['PATH'], HOME: folder, QELT_DATA_ROOT: folder, PORT: String(port) };

const answers = () =>
  fetch(`http://127.0.0.1:${port}/api/health`).then(
    ({ ok }) => ok,
    () => false,
  );

for (let run = 1; run <= RUNS; run += 1) {
  const startedAt = performance.now();
  const server = startProcess(process.execPath, ['app/dist/server.js'], { env, stdio: 'ignore' });
  const ended = whenEnded(server);
  while (!(await answers())) {
    if (server.exitCode !== null) throw new Error('The server ended. Is it built?');
    await wait(5);
  }
  console.log(`first answer after ${Math.round(performance.now() - startedAt)} ms`);
  endProcess(server);
  await ended;
}
await rm(folder, { recursive: true });
