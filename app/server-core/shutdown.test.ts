import { once } from 'node:events';
import { connect } from 'node:net';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { startProcess, whenEnded } from '../platform/child-process';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';

const modulePath = (name: string) => JSON.stringify(path.join(import.meta.dirname, name));
const program = `
  import { createServer } from 'node:http';
  import { endAllProcesses, startProcess } from ${modulePath('../platform/child-process.ts')};
  import { stopAtEnd } from ${modulePath('shutdown.ts')};
  // A helper that doesn't care for polite requests.
  const helper = startProcess('sh', ['-c', 'trap "" TERM; echo; while :; do sleep 0.1; done']);
  const server = createServer((request, reply) => reply.write('begun')).listen(0, '127.0.0.1');
  stopAtEnd(server, [
    () => { throw new Error('stuck'); },
    () => console.log('stopped'),
    endAllProcesses,
  ]);
  process.once('SIGUSR2', () => process.exit(3));
  server.once('listening', () => helper.stdout.once('data', () => {
    console.log(JSON.stringify({ helper: helper.pid, port: server.address().port }));
  }));`;

async function run() {
  const child = startProcess(
    process.execPath,
    ['--import', 'tsx', '--input-type=module', '-e', program],
    { stdio: 'pipe' },
  );
  let output = '';
  child.stdout!.setEncoding('utf8').on('data', (text: string) => (output += text));
  await vi.waitFor(() => expect(output).toContain('}\n'));
  const { helper, port } = JSON.parse(output) as { helper: number; port: number };
  output = '';
  const ended = whenEnded(child);
  return {
    port,
    endBy: async (...signals: NodeJS.Signals[]) => {
      expect(isProcessAlive(helper)).toBe(true);
      for (const signal of signals) {
        child.kill(signal);
        await wait(20);
      }
      await ended;
      await vi.waitFor(() => expect(isProcessAlive(helper)).toBe(false));
      return { exitCode: child.exitCode, lines: output.trim().split('\n') };
    },
  };
}

const goodbye = (signal: string) => [
  `[Server] Received ${signal}. Closing live feeds and shutting down server...`,
  'stopped',
];

test.concurrent.each([['SIGINT'], ['SIGTERM'], ['SIGHUP']] as const)(
  '%s stops all services and exits',
  async (signal) => {
    const { endBy } = await run();
    expect(await endBy(signal)).toEqual({ exitCode: 0, lines: goodbye(signal) });
  },
);

test.concurrent('closes open connections after a grace period', async () => {
  const { endBy, port } = await run();
  const page = connect(port, '127.0.0.1').on('error', () => undefined);
  page.write('GET / HTTP/1.1\r\nHost: localhost\r\n\r\n');
  await once(page, 'data');
  expect(await endBy('SIGINT', 'SIGINT')).toEqual({ exitCode: 0, lines: goodbye('SIGINT') });
});

test.concurrent('stops all services on any other exit too', async () => {
  const { endBy } = await run();
  expect(await endBy('SIGUSR2')).toEqual({
    exitCode: 3,
    lines: ['[Server] Process exiting - cleaning up live streams...', 'stopped'],
  });
});
