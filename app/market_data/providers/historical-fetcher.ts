/** Runs the helper script that fetches and caches historical bars. */
import path from 'node:path';
import { readIbAddress } from '../../ib-connection';
import { runToCompletion, type RunResult } from '../../platform/run-to-completion';
import {
  APP_FILES_ROOT,
  buildPythonEnv,
  getPythonCandidates,
  type Interpreters,
  resolveRuntimeDataPath,
} from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import type { HistoricalBarsRequest, ProviderBarsPayload } from '../../shared/historical-bars';
import type { MarketDataProviderId } from '../../shared/market-data-providers';
import { normalizeSymbol } from '../../shared/symbols';
import { readHistoricalFetchConfig } from './config';

export const HISTORICAL_DATA_FETCHER_SCRIPT = path.join(
  APP_FILES_ROOT,
  'historical_data_fetcher.py',
);
/** Maximum number of characters of the script's diagnostics in a payload. */
const MAX_DIAGNOSTICS = 4000;

export interface FetchOptions {
  providerId: MarketDataProviderId;
  /** Set only for this child process. */
  extraEnv?: NodeJS.ProcessEnv;
  signal?: AbortSignal | undefined;
}

/**
 * Rejects if the script returns no document. If the source failed, resolves with `success` false.
 */
export type HistoricalFetcher = (
  request: HistoricalBarsRequest,
  options: FetchOptions,
) => Promise<ProviderBarsPayload>;

export interface HistoricalFetcherOptions {
  script?: string;
  /** Tried in order until one returns a document. */
  getInterpreters?: () => Interpreters;
  barsFolder?: string;
  config?: ReturnType<typeof readHistoricalFetchConfig>;
}

/**
 * The count behind the client ids belongs to the returned function, so two fetchers with the same
 * settings hand out the same ids. Share one fetcher where ids must differ.
 */
export function createHistoricalFetcher({
  script = HISTORICAL_DATA_FETCHER_SCRIPT,
  getInterpreters = getPythonCandidates,
  barsFolder = resolveRuntimeDataPath('data', 'bars'),
  config = readHistoricalFetchConfig(),
}: HistoricalFetcherOptions = {}): HistoricalFetcher {
  let fetches = 0;
  /** Rotates the ids, because IB keeps the id of a closed connection reserved for some seconds. */
  const nextClientId = () => config.clientIdBase + 1 + (fetches++ % config.clientIdCount);

  return async function fetchBars(request, { providerId, extraEnv, signal }) {
    const args = buildArguments(script, request, providerId, barsFolder);
    // A requested id leaves the rotation untouched.
    const clientId = positive(request.clientId) ?? nextClientId();
    // The more specific limit wins: 500 in `historicalTimeoutMs` beats 200 in `timeoutMs`. Each
    // interpreter that is tried gets the whole limit.
    const timeoutMs =
      positive(request.historicalTimeoutMs) ?? positive(request.timeoutMs) ?? config.timeoutMs;
    // Thrown as it is only if there are no interpreters to try; otherwise the latest failure
    // replaces it.
    let failure: unknown = new Error('Failed to run historical data fetcher.');
    let attempt = 0;
    for await (const interpreter of getInterpreters()) {
      let result: RunResult;
      try {
        // The id is raised for each attempt, even if the interpreter can't be started: from 7401
        // the next ones get 7402 and 7403. These extra ids aren't counted in the rotation.
        result = await runToCompletion(
          interpreter,
          [...args, '--client-id', String(clientId + attempt++)],
          {
            cwd: path.dirname(script),
            env: buildPythonEnv(interpreter, extraEnv),
            timeoutMs,
            signal,
          },
        );
      } catch (error) {
        // After an abort the caller gets the abort reason, and no further interpreter is started.
        signal?.throwIfAborted();
        failure = error;
        continue;
      }
      // A timeout ends the whole fetch, because another interpreter could keep the caller waiting
      // just as long again.
      if (result.timedOut) throw new Error(`Historical fetcher timed out after ${timeoutMs}ms.`);
      if (result.endedBySignal === 'SIGTERM') throw new Error('Historical fetcher was stopped.');
      // The exit status isn't looked at. A document with `success` false is an answer too, so it
      // doesn't lead to another attempt; only unusable output does.
      try {
        return readAnswer(result);
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  };
}

/**
 * Gives null for undefined, zero, negative numbers and fractions, so that `??` moves on to the
 * next choice.
 */
function positive(value: number | undefined): number | null {
  return value !== undefined && Number.isInteger(value) && value > 0 ? value : null;
}

/** The script's arguments that say which bars to fetch. */
export const buildBarsArguments = ({ symbol, ...request }: HistoricalBarsRequest): string[] => [
  '--symbol',
  normalizeSymbol(symbol),
  '--start-date',
  request.startDate ?? '',
  '--end-date',
  request.endDate ?? '',
  '--bar-size',
  request.barSize || '1 min',
  '--what-to-show',
  request.whatToShow || 'TRADES',
];

function buildArguments(
  script: string,
  request: HistoricalBarsRequest,
  providerId: MarketDataProviderId,
  barsFolder: string,
): string[] {
  // Read at each start, because the port may be detected while the app runs.
  const address = readIbAddress();
  // A blank time becomes an empty string, and its option is then left out altogether.
  const startTime = request.startTime?.trim();
  const endTime = request.endTime?.trim();
  return [
    '-u',
    script,
    ...buildBarsArguments(request),
    '--host',
    request.host ?? address.host,
    '--port',
    String(request.port ?? address.port),
    '--provider-id',
    providerId,
    ...(request.extendedHours ? ['--extended-hours'] : []),
    ...(request.forceRefresh ? ['--force-refresh'] : []),
    ...(request.allowBarSizeFallback ? ['--allow-bar-size-fallback'] : []),
    ...(startTime ? ['--start-time', startTime] : []),
    ...(endTime ? ['--end-time', endTime] : []),
    '--parquet-root',
    request.parquetRoot ? path.resolve(request.parquetRoot) : barsFolder,
  ];
}

/**
 * Adds what was printed around the document as `stderr`, with the noise from standard output
 * first. Long text is cut at the front, so the end of the error output survives. Without
 * diagnostics the document is returned unchanged.
 */
function readAnswer({ stdout, stderr }: RunResult): ProviderBarsPayload {
  const { document, noise } = parseFetcherOutput(stdout);
  const diagnostics = [noise, stderr]
    .map((text) => text.trim())
    .filter(Boolean)
    .join('\n')
    .slice(-MAX_DIAGNOSTICS);
  return diagnostics ? { ...document, stderr: diagnostics } : document;
}

/** Finds the script's JSON document, even between other printed lines. */
export function parseFetcherOutput(output: string): {
  document: ProviderBarsPayload;
  noise: string;
} {
  const text = output.trim();
  if (!text) throw new Error('Historical fetcher returned no output.');
  let failure: unknown;
  try {
    // The whole output is tried first, because a document formatted over several lines can't be
    // found line by line.
    return { document: readDocument(text), noise: '' };
  } catch (error) {
    failure = error;
  }
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  // Searches from the end, so the last complete document wins. If it is the second of three lines,
  // the first becomes noise and the third is dropped.
  for (const [index, line] of [...lines.entries()].reverse()) {
    if (!line.startsWith('{')) continue;
    try {
      return { document: readDocument(line), noise: lines.slice(0, index).join('\n') };
    } catch {
      // Try the line before it.
    }
  }
  // The reason comes from parsing the whole output, not from the single lines tried afterwards.
  const reason = errorMessage(failure, 'unknown reason');
  throw new Error(`Historical fetcher returned invalid JSON: ${reason}`);
}

/**
 * Any JSON value without a `data` list is rejected, including null, so callers can rely on the
 * list. Its entries aren't checked.
 */
function readDocument(text: string): ProviderBarsPayload {
  const document = JSON.parse(text) as Partial<ProviderBarsPayload> | null;
  if (!Array.isArray(document?.data)) throw new Error('the document holds no list of bars');
  // The defaults come first, so the document's own `warnings` and `cache` replace them.
  return { warnings: [], cache: {}, ...document } as ProviderBarsPayload;
}
