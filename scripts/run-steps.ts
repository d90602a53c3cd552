import { spawn } from 'node:child_process';
import { isPathLike } from '../app/platform/search-path';

export interface Step {
  title: string;
  /** A program with its arguments. Programs of installed packages are found too. */
  command: [string, ...string[]];
  /** Prints the output immediately instead of when the step ends. */
  isLive?: boolean;
}

function runStep({ title, command: [program, ...args], isLive }: Step): Promise<boolean> {
  const startedAt = Date.now();
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      // On Windows, installed packages are batch files. A full path needs no shell, which would
      // split it at spaces.
      shell: process.platform === 'win32' && !isPathLike(program),
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { ...process.env, ...(process.stdout.isTTY ? { FORCE_COLOR: '1' } : {}) },
    });
    let output = '';
    const read = (text: string): void => {
      if (isLive) process.stdout.write(text);
      else output += text;
    };
    child.stdout.setEncoding('utf8').on('data', read);
    child.stderr.setEncoding('utf8').on('data', read);
    child.on('error', (error) => read(`${error.message}\n`));
    child.on('close', (exitCode) => {
      const seconds = ((Date.now() - startedAt) / 1000).toFixed(1);
      const outcome = exitCode === 0 ? 'passed' : 'FAILED';
      console.log(`— ${title}: ${outcome} after ${seconds} s`);
      if (exitCode !== 0) process.stdout.write(output);
      resolve(exitCode === 0);
    });
  });
}

/**
 * Runs the steps in parallel and returns whether all passed. Only failed ones print their output.
 */
export async function runSteps(steps: readonly Step[]): Promise<boolean> {
  const passed = await Promise.all(steps.map(runStep));
  const failed = steps.filter((_step, index) => !passed[index]);
  if (failed.length > 0) console.log(`\nFailed: ${failed.map(({ title }) => title).join(', ')}`);
  return failed.length === 0;
}
