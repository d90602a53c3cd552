/**
 * Legacy API for historical bars, kept for external callers. Runs the fetcher script and returns
 * only the bars.
 */
import path from 'node:path';
import { createLogger } from '../platform/logger';
import { runToCompletion, type RunResult } from '../platform/run-to-completion';
import { buildPythonEnv, findPython } from '../python-runtime';
import { AppError } from '../shared/errors';
import type { MarketBar } from '../shared/market-bars';
import { buildBarsArguments, HISTORICAL_DATA_FETCHER_SCRIPT } from './providers/historical-fetcher';

const logger = createLogger('MarketData');
const TIMEOUT_MS = 300_000;

/** Parses YYYYMMDD or any date and time. Returns the current time for anything else. */
function readEnd(text: string, now: number): Date {
  const [, year, month, day] = /^(\d{4})(\d\d)(\d\d)$/.exec(text) ?? [];
  const end = new Date(year ? `${year}-${month}-${day}T12:00:00Z` : text);
  return Number.isNaN(end.getTime()) ? new Date(now) : end;
}

/** Subtracts a duration such as `3 M`. Units other than Y, M and W count as days. */
function subtractDuration(end: Date, duration: string): Date {
  const [, digits = '1', unit = 'D'] = /^\s*(\d+)\s*([a-z]+)/i.exec(duration) ?? [];
  const count = Number(digits);
  const start = new Date(end);
  const letter = unit.charAt(0).toUpperCase();
  if (letter === 'Y') start.setUTCFullYear(start.getUTCFullYear() - count);
  else if (letter === 'M') start.setUTCMonth(start.getUTCMonth() - count);
  else start.setUTCDate(start.getUTCDate() - count * (letter === 'W' ? 7 : 1));
  return start;
}

const toDateInput = (date: Date) => date.toISOString().slice(0, 10);

function readBars(output: string): MarketBar[] {
  let document: unknown;
  try {
    document = JSON.parse(output);
  } catch (error) {
    logger.error('Failed to parse historical data:', error);
    throw new AppError('Failed to parse historical data from Python script.', { cause: error });
  }
  if (Array.isArray(document)) return document as MarketBar[];
  const { success, error, data } = (document ?? {}) as {
    success?: boolean;
    error?: string;
    data?: MarketBar[];
  };
  if (success === false) {
    throw new AppError(error || 'Historical data fetcher returned an unsuccessful response.');
  }
  return data ?? [];
}

export interface IBApiServiceOptions {
  script?: string;
  findInterpreter?: () => Promise<string>;
  now?: () => number;
}

export class IBApiService {
  private readonly options: Required<IBApiServiceOptions>;

  constructor({
    script = HISTORICAL_DATA_FETCHER_SCRIPT,
    findInterpreter = findPython,
    now = Date.now,
  }: IBApiServiceOptions = {}) {
    this.options = { script, findInterpreter, now };
    logger.info('IBApiService initialized. Using Python backend for data fetching.');
  }

  async getHistoricalData(
    symbol: string,
    barSize = '15 secs',
    duration = '1 D',
    whatToShow = 'TRADES',
    endDateTime = '',
  ): Promise<MarketBar[]> {
    const { script, findInterpreter, now } = this.options;
    const end = readEnd(endDateTime, now());
    const [startDate, endDate] = [toDateInput(subtractDuration(end, duration)), toDateInput(end)];
    logger.info(`Running ${script} for ${symbol}, ${startDate} to ${endDate}, ${barSize}`);
    let result: RunResult;
    try {
      const interpreter = await findInterpreter();
      result = await runToCompletion(
        interpreter,
        ['-u', script, ...buildBarsArguments({ symbol, startDate, endDate, barSize, whatToShow })],
        { cwd: path.dirname(script), env: buildPythonEnv(interpreter), timeoutMs: TIMEOUT_MS },
      );
    } catch (error) {
      throw new AppError('Failed to start Python process for data fetching.', { cause: error });
    }
    if (result.exitCode !== 0) {
      logger.error(`The script ended with status ${result.exitCode}:`, result.stderr);
      throw new AppError(`Python script failed: ${result.timedOut ? 'timed out' : result.stderr}`);
    }
    const bars = readBars(result.stdout);
    logger.info(`Received ${bars.length} bars of ${symbol}`);
    return bars;
  }

  async healthCheck() {
    return { connected: true, status: 'OK (using Python backend)' };
  }
}

export const ibApiService = new IBApiService();
