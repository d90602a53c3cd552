import { execFile } from 'node:child_process';
import { createServer } from 'node:http';
import path from 'node:path';
import { promisify } from 'node:util';
import { closeNow, listenOnLoopback } from '../../app/platform/listening';
import type { BacktestReply } from '../../app/shared/python-strategies';
import { python } from './python';

const app = path.resolve(import.meta.dirname, '../../app');

export const starters = ['opening_range_breakout', 'vwap_reclaim', 'rsi_dip_recovery'] as const;
export type Starter = (typeof starters)[number];

export const starterPath = (starter: Starter) =>
  path.join(app, 'python_strategy_lab/examples', `${starter}.py`);

/** Runs one of the lab's scripts and returns its reply. Throws if the script reports a failure. */
export async function runLabScript<Reply>(
  script: string,
  args: string[],
  { input = '', env = {} },
): Promise<Reply> {
  const run = promisify(execFile)(
    python,
    [path.join(app, 'python_strategy_lab', script), ...args],
    {
      env: { ...process.env, ...env },
      maxBuffer: 100e6,
    },
  );
  run.child.stdin!.end(input);
  return JSON.parse((await run).stdout) as Reply;
}

/** Runs a starter through `backtest.py` on the given bars. */
export async function backtestStarter(
  starter: Starter,
  bars: object[],
  params: object,
): Promise<BacktestReply> {
  const server = createServer((_request, reply) => reply.end(JSON.stringify({ data: bars })));
  const env = { PORT: String(await listenOnLoopback(server, 0)) };
  try {
    const args = ['--strategy', starterPath(starter), '--params', JSON.stringify(params)];
    return await runLabScript('backtest.py', args, { env });
  } finally {
    await closeNow(server);
  }
}
