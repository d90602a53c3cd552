/*
 * Runs the link against a real child process: a small Node script that takes the place of the
 * Python interpreter. Each command's parameters tell the script what to print, how long to wait
 * and whether to exit, and it logs its starts and commands to files in a temporary folder. Tests
 * read those files to see what really reached the service, as opposed to what the link promised
 * its callers. Each test has its own folder, state and link.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { codedText } from '../shared/coded-texts';
import { createIbConnectionState, type IbConnectionState } from './state';
import { createIbServiceLink, type IbServiceLink } from './service-link';

/** Records commands and replies as each command's parameters say. */
const service = `#!${process.execPath}
const { appendFileSync } = require('fs');
appendFileSync(__dirname + '/starts', process.argv.slice(3).join(' ') + '\\n');
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  appendFileSync(__dirname + '/commands', line + '\\n');
  const command = JSON.parse(line);
  const { say = [{ data: { success: true } }], after = 0, exits } = command.payload ?? command;
  setTimeout(() => {
    for (const words of say) {
      const { requestId } = command;
      console.log(typeof words === 'string' ? words : JSON.stringify({ requestId, ...words }));
    }
    if (exits) process.exit(3);
  }, after);
});`;

let folder: string;
let ib: IbConnectionState;
let link: IbServiceLink;
let prepare: () => Promise<unknown>;
const onEvent = vi.fn();

beforeEach(() => {
  for (const method of ['info', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => undefined);
  }
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-ib-'));
  // The script has a shebang line and must be executable, because it is started directly as the
  // interpreter.
  writeFileSync(path.join(folder, 'python'), service, { mode: 0o700 });
  // Both files exist from the start, so reading them before the service has written anything gives
  // an empty list instead of an error.
  for (const name of ['commands', 'starts']) writeFileSync(path.join(folder, name), '');
  vi.stubEnv('QELT_PYTHON_RUNNER', path.join(folder, 'python'));
  vi.stubEnv('BROKER_PROFILE', 'ib');
  vi.stubEnv('IB_PORT', '7497');
  ib = createIbConnectionState();
  prepare = async () => undefined;
  // `prepare` is wrapped so that the variable is read at each call. The fixed clock makes request
  // ids predictable, such as `req_1_5` for the first command.
  link = createIbServiceLink({ ib, prepare: () => prepare(), onEvent, now: () => 5 });
});
afterEach(() => {
  // Ends the child process before its folder is removed, as it writes its logs there.
  link.stop();
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
  onEvent.mockReset();
});

const readLines = (name: string) =>
  readFileSync(path.join(folder, name), 'utf8').split('\n').filter(Boolean);
const readActions = () =>
  readLines('commands').map((line) => (JSON.parse(line) as { action: string }).action);
/**
 * Waits until the service has logged this many commands. Sending alone proves nothing, since the
 * process starts asynchronously.
 */
const received = (count: number) => vi.waitFor(() => expect(readActions()).toHaveLength(count));

/** An order that the fake service handles as `plan` says. */
const submit = (plan: object) => link.send('submit_manual_order', plan as Record<string, unknown>);

test('shares a concurrent read, but submits every order', async () => {
  const answers = [
    link.send('read_account', { after: 200 }),
    link.send('read_account', { after: 200 }),
  ];
  const orders = [submit({}), submit({})];
  // Identity, not just equality: both callers get the very same object from one reply. The log
  // below accordingly holds one read but two orders.
  expect(await answers[1]).toBe(await answers[0]);
  await Promise.all(orders);
  expect(readActions().sort()).toEqual([
    'read_account',
    'submit_manual_order',
    'submit_manual_order',
  ]);
  expect(readLines('commands')[0]).toMatch(/^{"requestId":"req_1_5","action":"read_account"/);
  // Four calls found no running service, yet it was started once, because `ensure` looks again
  // after its waits.
  expect(readLines('starts')).toEqual([
    expect.stringMatching(
      /ib_persistent_service\.py --host 127\.0\.0\.1 --port 7497 --client-id 910 --submit-client-id 1233 --cancel-client-id 101$/,
    ),
  ]);
});

test("a read after a change doesn't reuse an older reply", async () => {
  const change = JSON.stringify({ event: 'broker_update' });
  await link.send('ping');
  const before = link.send('get_account', { after: 300 });
  // Strings are printed as they are. The first line has no request id and counts as an event, the
  // second can't be parsed and is skipped, and the third answers the ping.
  await link.send('ping', { say: [change, 'no JSON', { data: {} }] });
  expect(onEvent).toHaveBeenCalledExactlyOnceWith('broker_update');
  await Promise.all([before, link.send('get_account')]);
  expect(readActions()).toEqual(['ping', 'get_account', 'ping', 'get_account']);
});

test('drops a late reply and keeps the service running', async () => {
  await link.send('ping');
  // Times out after 50 ms, while the reply is printed after 300 ms. The read below takes 400 ms,
  // so the late reply arrives while another command is pending and must not be mistaken for its
  // answer.
  const late = link.send('submit_manual_order', { after: 300 }, 50);
  const { text: message } = codedText('IB_SERVICE_TIMEOUT', { action: 'submit_manual_order' });
  await expect(late).rejects.toMatchObject({ message, outcome: 'unknown' });
  await link.send('get_account', { after: 400 });
  expect(readLines('starts')).toHaveLength(1);
});

test.each([
  ['ends', { exits: true, say: [] }, 'IB service process exited'],
  ['stumbles', { say: [{ error: 'oops', data: {} }] }, 'oops'],
])('when the service %s, an order may stand and is never retried', async (_, plan, message) => {
  // The outcome is unknown in both cases: the order had reached the service, which may have acted
  // on it before it failed.
  await expect(submit(plan)).rejects.toMatchObject({ message, outcome: 'unknown' });
  // Gives a resent order the chance to show up. The log outlives a restart, so a second submission
  // would appear in it.
  await link.send('ping');
  expect(readActions()).toEqual(['submit_manual_order', 'ping']);
});

test('a reset rejects all pending commands, and ignores the old process', async () => {
  const order = submit({ after: 60_000 });
  // Makes sure the order is pending in the process, not still waiting for the service to start.
  await received(1);
  ib.setError('not connected');
  link.reset('Settings changed.');
  await expect(order).rejects.toThrow('Settings changed.');
  expect([link.getConnection(), ib.getStatus().status]).toEqual([null, 'ok']);
  // The delay leaves the old process time to exit while the new one is in use. Its exit must
  // neither clear the new connection nor record an error.
  const next = link.send('get_account', { after: 1_000 });
  expect(await next).toEqual({ success: true });
  expect([link.getConnection(), ib.getStatus().status]).toEqual(['ib at 127.0.0.1:7497', 'ok']);
});

test('reports a lost connection when the service exits, and restarts it with the next command', async () => {
  // The first read shows that the service is up. The ping stays open for a minute, so only the
  // exit can settle it.
  const waiting = [link.send('get_account'), link.send('ping', { after: 60_000 })];
  await waiting[0];
  // Its parameters differ from those of the open ping, so it is sent as a command of its own
  // instead of sharing that reply.
  const last = link.send('ping', { exits: true, say: [] });
  for (const one of [waiting[1], last]) {
    await expect(one).rejects.toThrow('IB service process exited');
  }
  expect(ib.getStatus().error).toBe('IB service process stopped. Reconnecting automatically.');
  expect(await link.send('ping')).toEqual({ success: true });
  expect(readLines('starts')).toHaveLength(2);
  link.stop();
  // A stop is final, unlike a reset or an exit, after which the next command starts the service
  // again.
  await expect(link.send('ping')).rejects.toThrow('The server is shutting down.');
});

test('an invalid port is an error and never falls back to the default', async () => {
  vi.stubEnv('IB_PORT', '70000');
  // The check runs before the process is started, so no service is launched with a wrong port.
  await expect(link.send('ping')).rejects.toThrow(
    'IB_PORT must be an integer port between 1 and 65535.',
  );
});
