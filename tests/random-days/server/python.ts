/** Runs the server's Python helpers while the day's clock stands still. */
import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Socket } from 'node:net';
import path from 'node:path';
import { createInterface, type Interface } from 'node:readline';
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { APP_FILES_ROOT, findPython } from '../../../app/python-runtime';
import type { DayClock } from '../world/clock';

interface Run {
  /** The script and its arguments. */
  args: string[];
  input: string;
  env: NodeJS.ProcessEnv;
}

interface Result {
  stdout: string;
  stderr: string;
  code: number;
}

export const PYTHON = await findPython();

let scriptServer: { process: ChildProcess; replies: Interface } | null = null;
let lastRun: Promise<unknown> = Promise.resolve();

function openScriptServer() {
  const script = path.join(import.meta.dirname, 'script_server.py');
  // It ends with its input.
  const process = spawn(PYTHON, [script, APP_FILES_ROOT], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  process.unref();
  (process.stdin as Socket).unref();
  return { process, replies: createInterface({ input: process.stdout }) };
}

/** One after the other, so that their order never depends on the machine. */
function runScript(run: Run): Promise<Result> {
  const result = lastRun.then(async () => {
    scriptServer ??= openScriptServer();
    const { process, replies } = scriptServer;
    const output = process.stdout as Socket;
    // This process may end while it waits for nothing.
    output.ref();
    const reply = new Promise<string>((resolve) => replies.once('line', resolve));
    process.stdin!.write(`${JSON.stringify(run)}\n`);
    const line = await reply;
    output.unref();
    return JSON.parse(line) as Result;
  });
  lastRun = result;
  return result;
}

/** A helper that reads its input, works and ends. Returns what the server uses of a `ChildProcess`. */
export function startPython(clock: DayClock, { args, env }: Omit<Run, 'input'>) {
  const child = Object.assign(new EventEmitter(), {
    exitCode: null as number | null,
    signalCode: null,
    stdin: new PassThrough(),
    stdout: new PassThrough(),
    stderr: new PassThrough(),
    kill: () => false,
  });
  async function run(): Promise<void> {
    const input = args.includes('--strategy') ? '' : await text(child.stdin);
    const result = await runScript({ args, input, env });
    child.stdout.end(result.stdout);
    child.stderr.end(result.stderr);
    // Two runs must not seem to be at the same time.
    clock.after(1, () => {
      child.exitCode = result.code;
      child.emit('exit', result.code, null);
      child.emit('close', result.code, null);
    });
  }
  clock.hold(run());
  return child;
}
