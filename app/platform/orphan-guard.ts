/**
 * Ends child processes when this process was killed and couldn't do it. A small shell waits for our
 * pipe to close; Windows has no such shell, but ends what Node itself has started.
 */
import { spawn } from 'node:child_process';
import type { Writable } from 'node:stream';

/** Each line adds or removes a process group. */
const script = `groups=
while read -r sign group; do
  others=
  for one in $groups; do [ "$one" = "$group" ] || others="$others $one"; done
  groups=$others
  [ "$sign" = - ] || groups="$groups $group"
done
for group in $groups; do kill -KILL "-$group" 2>/dev/null; done`;

let input: Writable | undefined;

function start(): Writable {
  const shell = spawn('/bin/sh', ['-c', script], {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: {},
    // Its own group, so that a signal for ours doesn't reach it.
    detached: true,
  });
  // Without it, only a killed server leaves processes behind.
  shell.on('error', () => {});
  shell.stdin.on('error', () => {});
  shell.unref();
  (shell.stdin as Writable & { unref?: () => void }).unref?.();
  return shell.stdin;
}

/** Adds or removes a process that leads its own group. */
export function guardProcess(pid: number, isRunning: boolean): void {
  if (process.platform === 'win32') return;
  input ??= start();
  input.write(`${isRunning ? '+' : '-'} ${pid}\n`);
}
