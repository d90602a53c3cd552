/** Finds a Python that can run Yahoo's quote stream. */
import { existsSync } from 'node:fs';
import { runToCompletion } from '../../platform/run-to-completion';
import {
  APP_FILES_ROOT,
  buildPythonEnv,
  getPythonCandidates,
  listInstalledPythons,
} from '../../python-runtime';
import { errorMessage } from '../../shared/errors';
import { readYahooStreamConfig } from './config';

const PROBE_TIMEOUT_MS = 7_000;

const canExist = (python: string) => !python.startsWith('/') || existsSync(python);

async function* listCandidates(): AsyncGenerator<string, void, void> {
  yield* readYahooStreamConfig().interpreters;
  // Unlike the bundled one, they find the computer's root certificates.
  yield* listInstalledPythons();
  yield* getPythonCandidates();
}

/** Returns why an interpreter failed the probe, or null if it passed. */
async function probe(python: string, script: string): Promise<string | null> {
  try {
    const { exitCode, timedOut, stdout, stderr } = await runToCompletion(
      python,
      ['-u', script, '--probe'],
      { cwd: APP_FILES_ROOT, env: buildPythonEnv(python), timeoutMs: PROBE_TIMEOUT_MS },
    );
    if (exitCode === 0) return null;
    if (timedOut) return `no answer within ${PROBE_TIMEOUT_MS} ms`;
    return stderr.trim() || stdout.trim() || `exit ${exitCode}`;
  } catch (error) {
    return errorMessage(error, 'unknown reason');
  }
}

async function search(script: string): Promise<string> {
  const failures = new Map<string, string>();
  for await (const python of listCandidates()) {
    if (failures.has(python) || !canExist(python)) continue;
    const failure = await probe(python, script);
    if (failure === null) return python;
    failures.set(python, failure);
  }
  const reasons = [...failures].map((failure) => failure.join(': ')).join('; ');
  throw new Error(`No Python runtime with YF websocket support is available. ${reasons}`);
}

/** The returned function searches once, and again when the found interpreter is gone. */
export function createYahooPythonFinder(script: string): () => Promise<string> {
  let found: Promise<string> | null = null;
  return async () => {
    const known = await found?.catch(() => null);
    if (known && canExist(known)) return known;
    found = search(script);
    return found;
  };
}
