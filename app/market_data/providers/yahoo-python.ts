/**
 * Finds a Python that can run Yahoo's quote stream. System interpreters come first: unlike the
 * bundled one, they find the computer's root certificates.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { runToCompletion } from '../../platform/run-to-completion';
import {
  APP_FILES_ROOT,
  buildPythonEnv,
  findSystemPythons,
  getPythonCandidates,
} from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import { readYahooStreamConfig } from './config';

const PROBE_TIMEOUT_MS = 7_000;

function canExist(python: string): boolean {
  return !python.startsWith('/') || existsSync(python);
}

function listCandidates(): string[] {
  const chosen = readYahooStreamConfig().interpreters;
  const candidates = new Set([...chosen, ...findSystemPythons(), ...getPythonCandidates()]);
  return [...candidates].filter(canExist);
}

interface ProbeResult {
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

/** Returns why an interpreter failed the probe, or null if it passed. */
function describeFailure({ exitCode, stdout, stderr }: ProbeResult): string | null {
  return exitCode === 0 ? null : stderr.trim() || stdout.trim() || `exit ${exitCode}`;
}

type SearchResult = { python: string } | { error: string };

/** Yields one candidate at a time, and receives why it failed the probe, or null if it passed. */
function* searchCandidates(): Generator<string, SearchResult, string | null> {
  const failures: string[] = [];
  let candidates: string[];
  try {
    candidates = listCandidates();
  } catch (error) {
    return { error: errorMessage(error, 'No Python was found.') };
  }
  for (const python of candidates) {
    const failure = yield python;
    if (failure === null) return { python };
    failures.push(`${python}: ${failure}`);
  }
  const reasons = failures.join('; ');
  return { error: `No Python runtime with YF websocket support is available. ${reasons}` };
}

const timeoutMessage = `no answer within ${PROBE_TIMEOUT_MS} ms`;

async function probe(python: string, script: string): Promise<string | null> {
  try {
    const result = await runToCompletion(python, ['-u', script, '--probe'], {
      cwd: APP_FILES_ROOT,
      env: buildPythonEnv(),
      timeoutMs: PROBE_TIMEOUT_MS,
    });
    return result.timedOut ? timeoutMessage : describeFailure(result);
  } catch (error) {
    return errorMessage(error, 'unknown reason');
  }
}

function probeSync(python: string, script: string): string | null {
  const { error, status, stdout, stderr } = spawnSync(python, ['-u', script, '--probe'], {
    cwd: APP_FILES_ROOT,
    env: buildPythonEnv(),
    encoding: 'utf8',
    timeout: PROBE_TIMEOUT_MS,
    windowsHide: true,
  });
  return error ? error.message : describeFailure({ exitCode: status, stdout, stderr });
}

export function createYahooPythonFinder(script: string) {
  let result: SearchResult | null = null;
  let isSearching = false;

  /** Searches without blocking the server. */
  async function prepare(): Promise<void> {
    if (isSearching) return;
    isSearching = true;
    const candidates = searchCandidates();
    let next = candidates.next();
    while (!next.done) next = candidates.next(await probe(next.value, script));
    result = next.value;
    isSearching = false;
  }

  return {
    prepare,
    /**
     * Throws if there is none. Blocks the server with its own search until `prepare` has finished.
     */
    find(): string {
      // A Python update may have removed the interpreter.
      if (!result || ('python' in result && !canExist(result.python))) {
        const candidates = searchCandidates();
        let next = candidates.next();
        while (!next.done) next = candidates.next(probeSync(next.value, script));
        result = next.value;
      }
      if ('python' in result) return result.python;
      // The probe may have timed out on a computer that just started, or Python is being installed.
      void prepare();
      throw new Error(result.error);
    },
  };
}
