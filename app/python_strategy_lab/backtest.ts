/** Turns a backtest request into a run of `backtest.py`. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { addDays, toCalendarDate } from '../shared/calendar-dates';
import { InvalidInputError } from '../shared/errors';
import type { BacktestRequest } from '../shared/python-strategies';
import { isRecord, readRecord, readText, toAmountOrNull } from '../shared/value-readers';
import { BACKTEST_SCRIPT, BACKTEST_TIMEOUT_MS, DEFAULT_BAR_SIZE } from './config';
import { runLabScript } from './lab-script';
import {
  barClockWindow,
  defaultSession,
  sessionNeedsExtendedHours,
} from '../shared/session-window';
import { getPythonStrategy, requireStrategy } from './storage/registry';
import { strategyCodePath } from './storage/strategy-files';
import type { Unchecked } from './types';

const DEFAULT_SYMBOL = 'SOXL';

type Request = Unchecked<BacktestRequest & { code: string }>;
/** The script's document, passed on unchanged. `ok` is false when the backtest failed. */
type BacktestResult = Record<string, unknown>;

/** Ends yesterday by UTC, which is never later than today in New York. */
function defaultDateRange() {
  const endDate = addDays(toCalendarDate(Date.now()), -1);
  return { startDate: addDays(endDate, -7), endDate };
}

export function buildBacktestArgs(strategyPath: string, request: Request): string[] {
  const params = readRecord(request.params);
  const symbol = (readText(request.symbol) || DEFAULT_SYMBOL).toUpperCase();
  const barSize = readText(request.barSize) || DEFAULT_BAR_SIZE;
  const { sessionStart, sessionEnd } = defaultSession(symbol);
  const extendedHours =
    typeof request.extendedHours === 'boolean'
      ? request.extendedHours
      : sessionNeedsExtendedHours(
          params['session_start'] ?? sessionStart,
          params['session_end'] ?? sessionEnd,
        );
  const defaults = {
    ...defaultDateRange(),
    ...barClockWindow(symbol, barSize, extendedHours),
  };
  const maxBars = toAmountOrNull(request.maxBars);
  return [
    ['--strategy', strategyPath],
    ['--symbol', symbol],
    ['--start-date', readText(request.startDate) || defaults.startDate],
    ['--end-date', readText(request.endDate) || defaults.endDate],
    ['--bar-size', barSize],
    ['--params', JSON.stringify(params)],
    ['--start-time', readText(request.startTime).trim() || defaults.startTime],
    ['--end-time', readText(request.endTime).trim() || defaults.endTime],
    extendedHours ? ['--extended-hours'] : [],
    maxBars === null ? [] : ['--max-bars', String(maxBars)],
  ].flat();
}

function runBacktestScript(args: string[], signal?: AbortSignal): Promise<BacktestResult> {
  return runLabScript(BACKTEST_SCRIPT, args, {
    timeoutMs: BACKTEST_TIMEOUT_MS,
    signal,
    maxQuotedChars: 400,
    texts: {
      noInterpreter: 'No python interpreter found on this machine.',
      noOutput: (exitCode) => `Backtest produced no output (exit ${exitCode}).`,
      notJson: 'Backtest output was not valid JSON:',
    },
  });
}

/** The strategy fills what the request leaves out; params are overlaid key by key. */
export function backtestSavedStrategy(
  id: string,
  request: Request,
  signal?: AbortSignal,
): Promise<BacktestResult> {
  const strategy = requireStrategy(getPythonStrategy(id));
  const args = buildBacktestArgs(strategyCodePath(id), {
    ...request,
    symbol: request.symbol || strategy.symbol,
    barSize: request.barSize || strategy.barSize,
    params: { ...strategy.params, ...(isRecord(request.params) && request.params) },
  });
  return runBacktestScript(args, signal);
}

async function runWithCodeFile(
  code: unknown,
  buildArgs: (file: string) => string[],
  signal?: AbortSignal,
): Promise<BacktestResult> {
  if (typeof code !== 'string' || !code.trim()) throw new InvalidInputError('code is required.');
  const folder = await mkdtemp(path.join(tmpdir(), 'py-strategy-adhoc-'));
  try {
    const file = path.join(folder, 'strategy.py');
    await writeFile(file, code);
    return await runBacktestScript(buildArgs(file), signal);
  } finally {
    // A leftover temporary folder is no reason to lose the result.
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }
}

/** Tests code without saving it: the agents' loop for tuning. */
export const backtestPostedCode = (
  request: Request,
  signal?: AbortSignal,
): Promise<BacktestResult> =>
  runWithCodeFile(request.code, (file) => buildBacktestArgs(file, request), signal);

/** Throws what is wrong with code that the lab couldn't load. */
export async function assertStrategyLoads(code: string): Promise<void> {
  const buildArgs = (file: string) => ['--strategy', file, '--check-only'];
  const { ok, error } = await runWithCodeFile(code, buildArgs);
  if (ok === false) throw new InvalidInputError(readText(error));
}
