/** Asks at one port whether Interactive Brokers' API answers there. */
import path from 'node:path';
import { runToCompletion } from '../platform/run-to-completion';
import { APP_FILES_ROOT, buildPythonEnv, getPythonCandidates } from '../python-runtime';
import { errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import { tail } from './output';

const SCRIPT = path.join(APP_FILES_ROOT, 'ib_onboarding_probe.py');
/** For the API's answer. */
const ANSWER_SECONDS = 4;
/** With the interpreter's start on a busy machine. */
const RUN_LIMIT_MS = 10_000;

export interface IbProbeQuestion {
  host: string;
  port: number;
  clientId: number;
  signal?: AbortSignal;
}

/** As the script tells it. */
interface ScriptAnswer {
  success: boolean;
  /** Why the port didn't answer. */
  error?: string;
  /** The API is there, but refuses. */
  answered?: boolean;
  latencyMs?: number;
  /** What answered: `paper account` or `live account`. */
  sample?: string;
}

export interface IbProbeResult extends ScriptAnswer {
  /** The interpreter that ran the script; none when no one could. */
  python?: string;
}

/** The last line that is a JSON object. Others may stand around it. */
function findAnswer(output: string): ScriptAnswer | null {
  const answer = output.split('\n').map(parseJsonRecord).findLast(Boolean);
  return (answer as ScriptAnswer | undefined) ?? null;
}

/** Rejects when the signal aborts, and when there is no Python. */
export async function runIBProbe({
  host,
  port,
  clientId,
  signal,
}: IbProbeQuestion): Promise<IbProbeResult> {
  const address = ['--host', host, '--port', String(port), '--client-id', String(clientId)];
  let failure = '';
  for (const python of getPythonCandidates()) {
    try {
      const { stdout, stderr, endedBySignal, timedOut } = await runToCompletion(
        python,
        ['-u', SCRIPT, ...address, '--timeout', String(ANSWER_SECONDS)],
        { cwd: APP_FILES_ROOT, env: buildPythonEnv(), timeoutMs: RUN_LIMIT_MS, signal },
      );
      const answer = findAnswer(stdout);
      if (answer) return { ...answer, python };
      failure = tail(stderr) || tail(stdout) || 'IB probe did not return JSON.';
      // The app is shutting down: another run would outlive it.
      if (endedBySignal === 'SIGTERM' && !timedOut) break;
    } catch (error) {
      signal?.throwIfAborted();
      failure = errorMessage(error, `${python} could not be started.`);
    }
  }
  return { success: false, error: failure };
}
