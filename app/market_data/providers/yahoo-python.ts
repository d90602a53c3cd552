/**
 * Finds the Python that can follow Yahoo's quote stream. The system's own come first: unlike the one
 * that ships with the app they find the computer's root certificates.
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

function isThere(python: string): boolean {
  return !python.startsWith('/') || existsSync(python);
}

function listCandidates(): string[] {
  const chosen = readYahooStreamConfig().interpreters;
  const candidates = new Set([...chosen, ...findSystemPythons(), ...getPythonCandidates()]);
  return [...candidates].filter(isThere);
}

interface ProbeResult {
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

/** Why an interpreter won't do, or null when it will. */
function judge({ exitCode, stdout, stderr }: ProbeResult): string | null {
  return exitCode === 0 ? null : stderr.trim() || stdout.trim() || `exit ${exitCode}`;
}

type Answer = { python: string } | { error: string };

/** Hands out one candidate after the other and is told why it won't do, or null when it will. */
function* search(): Generator<string, Answer, string | null> {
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

const tooSlow = `no answer within ${PROBE_TIMEOUT_MS} ms`;

async function probe(python: string, script: string): Promise<string | null> {
  try {
    const result = await runToCompletion(python, ['-u', script, '--probe'], {
      cwd: APP_FILES_ROOT,
      env: buildPythonEnv(),
      timeoutMs: PROBE_TIMEOUT_MS,
    });
    return result.timedOut ? tooSlow : judge(result);
  } catch (error) {
    return errorMessage(error, 'unknown reason');
  }
}

function probeAtOnce(python: string, script: string): string | null {
  const { error, status, stdout, stderr } = spawnSync(python, ['-u', script, '--probe'], {
    cwd: APP_FILES_ROOT,
    env: buildPythonEnv(),
    encoding: 'utf8',
    timeout: PROBE_TIMEOUT_MS,
    windowsHide: true,
  });
  return error ? error.message : judge({ exitCode: status, stdout, stderr });
}

export function createYahooPythonFinder(script: string) {
  let answer: Answer | null = null;
  let isSearching = false;

  /** Looks for it without holding anything up. */
  async function prepare(): Promise<void> {
    if (isSearching) return;
    isSearching = true;
    const candidates = search();
    let next = candidates.next();
    while (!next.done) next = candidates.next(await probe(next.value, script));
    answer = next.value;
    isSearching = false;
  }

  return {
    prepare,
    /** Throws when there is none. Holds everything up while nobody has looked for it yet. */
    find(): string {
      // An update of Python may take away what was found.
      if (!answer || ('python' in answer && !isThere(answer.python))) {
        const candidates = search();
        let next = candidates.next();
        while (!next.done) next = candidates.next(probeAtOnce(next.value, script));
        answer = next.value;
      }
      if ('python' in answer) return answer.python;
      // A computer that has just started may have been too slow, or Python is being installed.
      void prepare();
      throw new Error(answer.error);
    },
  };
}
