/*
 * Starts a Python script as a child process and exchanges one JSON object per line with it. Lines
 * written to its input may carry a requestId; an output line with a known id settles the matching
 * ask, and any other line is collected in order.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import path from 'node:path';
import { python } from '../../tests/helpers/python';

const appFolder = path.resolve(import.meta.dirname, '../../app');

export type Line = Record<string, unknown>;

/**
 * Runs a helper script of the app and talks to it like the server. Without a data folder, it keeps
 * nothing over a restart.
 */
export function startHelper(script: string, args: (string | number)[], dataRoot = '') {
  // Python's -u switches off output buffering, so that lines arrive as soon as they are printed.
  const child = spawn(python, ['-u', path.join(appFolder, script), ...args.map(String)], {
    cwd: appFolder,
    env: { ...process.env, QELT_DATA_ROOT: dataRoot },
  });
  const lines: Line[] = [];
  const waiting = new Map<unknown, (line: Line) => void>();
  let requests = 0;
  let complaints = '';
  child.stderr.on('data', (chunk) => (complaints += chunk));
  createInterface(child.stdout).on('line', (text) => {
    const line = JSON.parse(text) as Line;
    // Ids stay registered, so a second reply to the same request is dropped and does not appear
    // among the pushed lines.
    const settle = waiting.get(line.requestId);
    if (settle) settle(line);
    else lines.push(line);
  });
  // Listens from the start, so an early exit is noticed even if ended is awaited later.
  const ended = new Promise<number | null>((resolve) => child.once('close', resolve));

  return {
    /** Pushed events, which reply to no command. */
    lines,
    ended,
    complaints: () => complaints,
    write: (line: Line) => void child.stdin.write(`${JSON.stringify(line)}\n`),
    async ask(action: string, parameters: Line = {}): Promise<Line> {
      const requestId = `req_${++requests}`;
      // Registered before the command is written, so the reply finds its receiver.
      const answer = new Promise<Line>((resolve) => waiting.set(requestId, resolve));
      this.write({ requestId, action, ...parameters });
      const { data, error } = await answer;
      if (error) throw new Error(error as string);
      return data as Line;
    },
    closeInput: () => void child.stdin.end(),
    async stop(): Promise<void> {
      child.kill();
      await ended;
    },
  };
}

export type HelperProcess = ReturnType<typeof startHelper>;
