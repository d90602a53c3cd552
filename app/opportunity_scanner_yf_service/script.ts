/** Runs `opportunity_scanner_yf.py`. */
import { extractStderrTail } from '../ai_service';
import { runWithEachInterpreter, type InterpreterWalkOptions } from '../python-runtime';
import { AppError, errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import type { ScannerFilters } from '../shared/scanner';
import { logger } from './config';
import type { ScannerChildResult } from './types';

const toArguments = (flags: Record<string, string | number | null>) =>
  Object.entries(flags).flatMap(([flag, value]) => (value === null ? [] : [flag, String(value)]));

export function buildScanArguments(filters: ScannerFilters): string[] {
  const flags = toArguments({
    '--min-cap': filters.minCap,
    '--min-price': filters.minPrice,
    '--max-price': filters.maxPrice,
    '--min-volume-ratio': filters.minVolumeRatio,
    '--limit': filters.limit,
    '--candidate-limit': filters.candidateLimit,
    '--deep-limit': filters.deepLimit,
    '--sort-by': filters.sortBy,
    '--symbols': filters.symbols || null,
  });
  return ['--once', ...flags, ...(filters.includeExtended ? [] : ['--summary-only'])];
}

export function buildDetailArguments(symbol: string): string[] {
  return toArguments({
    '--detail-symbol': symbol,
    '--min-cap': 0,
    '--min-price': 0,
    '--max-price': 1_000_000,
    '--min-volume-ratio': 0,
  });
}

/** Tries the interpreters in order, until the script succeeds or reports a failure itself. */
export async function runScannerScript(
  script: string,
  args: string[],
  options: InterpreterWalkOptions,
): Promise<ScannerChildResult> {
  let startFailure = 'Failed to invoke opportunity scanner.';
  let failure = '';
  const log = (interpreter: string, message: string) =>
    logger.warn(`Scanner interpreter ${interpreter} failed:`, message);
  const runs = runWithEachInterpreter(script, args, options, (error, interpreter) => {
    startFailure = errorMessage(error, startFailure);
    log(interpreter, startFailure);
  });
  for await (const { interpreter, exitCode, stdout, stderr } of runs) {
    const document = parseJsonRecord(stdout);
    if (exitCode !== 0) failure = `Opportunity scanner exited with code ${exitCode}`;
    else if (!document) failure = 'Opportunity scanner returned invalid JSON';
    else if (document['success'] !== true) {
      const fallback = 'Opportunity scanner returned an unsuccessful response';
      failure = errorMessage(document['error'], fallback);
    } else return { ...document, stderrTail: extractStderrTail(stderr) ?? '' };
    log(interpreter, failure);
    // If Yahoo refuses requests, another interpreter won't help.
    if (document?.['success'] === false) break;
  }
  // The error of a finished run is more useful than a missing interpreter found later.
  throw new AppError(failure || startFailure);
}
