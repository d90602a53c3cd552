/** Tests whether Interactive Brokers' API answers on a port. */
import path from 'node:path';
import { tail } from '../platform/process-output';
import { APP_FILES_ROOT, runWithEachInterpreter } from '../python-runtime';
import { errorMessage } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';

const SCRIPT = path.join(APP_FILES_ROOT, 'ib_onboarding_probe.py');
/** Timeout of the API's reply. */
const ANSWER_SECONDS = 4;
/** Includes starting the interpreter on a busy machine. */
const RUN_TIMEOUT_MS = 10_000;

export interface IbProbeQuestion {
  host: string;
  port: number;
  clientId: number;
  signal?: AbortSignal;
}

interface ScriptAnswer {
  success: boolean;
  /** Why the test failed. */
  error?: string;
  /** The API is running but rejects the connection. */
  answered?: boolean;
  latencyMs?: number;
  /** `paper account` or `live account`. */
  sample?: string;
  /** Its id. */
  account?: string;
  /** It would refuse orders. */
  isReadOnly?: boolean;
}

export interface IbProbeResult extends ScriptAnswer {
  /** The interpreter that ran the script; undefined if none could. */
  python?: string;
}

/** The last line that is a JSON object. Other output may surround it. */
function findAnswer(output: string): ScriptAnswer | null {
  const answer = output.split('\n').map(parseJsonRecord).findLast(Boolean);
  return (answer as ScriptAnswer | undefined) ?? null;
}

/** Rejects if the signal aborts or Python is missing. */
export async function runIBProbe({
  host,
  port,
  clientId,
  signal,
}: IbProbeQuestion): Promise<IbProbeResult> {
  const address = ['--host', host, '--port', String(port), '--client-id', String(clientId)];
  const args = [...address, '--timeout', String(ANSWER_SECONDS)];
  const options = { timeoutMs: RUN_TIMEOUT_MS, signal };
  let failure = '';
  const runs = runWithEachInterpreter(SCRIPT, args, options, (error, python) => {
    failure = errorMessage(error, `${python} could not be started.`);
  });
  for await (const { stdout, stderr, interpreter: python } of runs) {
    const answer = findAnswer(stdout);
    if (answer) return { ...answer, python };
    failure = tail(stderr) || tail(stdout) || 'IB probe did not return JSON.';
  }
  return { success: false, error: failure };
}
