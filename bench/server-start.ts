/**
 * Time from the start of the built server to its first response, with no provider, broker or
 * account configured: beside a server that only loads the same libraries, and with a Python that
 * takes a second to start, as a version manager's may.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { performance } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { endProcess, startProcess, whenEnded } from '../app/platform/child-process';
import { findFreePort } from '../tests/helpers/free-port';

const RUNS = 9;

const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
const slowPython = path.join(folder, 'python3');
await writeFile(slowPython, '#!/bin/sh\nsleep 1\nexec python3 "$@"', { mode: 0o755 });
const port = await findFreePort();
const env = { PATH: process.env['PATH'], HOME: folder, QELT_DATA_ROOT: folder, PORT: String(port) };

const answers = () =>
  fetch(`http://127.0.0.1:${port}/api/health`).then(
    ({ ok }) => ok,
    () => false,
  );

async function measure(file: string, more: NodeJS.ProcessEnv = {}): Promise<number> {
  const startedAt = performance.now();
  const options = { env: { ...env, ...more }, stdio: 'ignore' } as const;
  const server = startProcess(process.execPath, [file], options);
  const ended = whenEnded(server);
  while (!(await answers())) {
    if (server.exitCode !== null) throw new Error('The server ended. Is it built?');
    await wait(5);
  }
  const duration = performance.now() - startedAt;
  endProcess(server);
  await ended;
  return duration;
}

const servers = {
  'bare server': () => measure('bench/server-start/bare-server.js'),
  server: () => measure('app/dist/server.js'),
  'server with a slow Python': () => measure('app/dist/server.js', { PYTHON_BIN: slowPython }),
};
const results = Object.keys(servers).map((name) => ({ name, durations: [] as number[] }));
// In turns, so that a busy moment affects all of them.
for (let run = 0; run < RUNS; run += 1) {
  for (const { name, durations } of results) {
    durations.push(await servers[name as keyof typeof servers]());
  }
}
for (const { name, durations } of results) {
  const median = durations.sort((a, b) => a - b)[Math.floor(RUNS / 2)]!;
  console.log(`first response of the ${name} after ${Math.round(median)} ms`);
}
await rm(folder, { recursive: true });
