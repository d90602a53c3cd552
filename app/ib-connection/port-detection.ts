import { isDemoRun } from '../platform/demo';
import { isListening } from '../platform/listening';
import { readText } from '../shared/value-readers';
import { readConfiguredIbPort } from './config';
import { runIBProbe, type IbProbeQuestion, type IbProbeResult } from './port-probe';

/** Default ports: TWS paper and live, then IB Gateway paper and live. */
const standardPorts = [7497, 7496, 4002, 4001];

interface FoundIbApi extends Omit<IbProbeResult, 'success' | 'error' | 'answered'> {
  success: true;
  port: number;
  /** In order; the last one is where the API answered. */
  attemptedPorts: number[];
}

export type IbDiscovery =
  | FoundIbApi
  | {
      success: false;
      attemptedPorts: number[];
      /** The API's rejection, else one reason per port. */
      error: string;
    };

/** Parses a port leniently: the integer at the start of a text. */
function readPort(value: unknown): number {
  const port = Number.parseInt(readText(value), 10);
  return port >= 1 && port <= 65_535 ? port : 0;
}

/** Requested ports first, then the configured one, then the defaults, without duplicates. */
export function normalizePortCandidates(wanted: readonly unknown[]): number[] {
  const configured = readConfiguredIbPort();
  // The demo's own port leads to its stand-in; any other may lead to a real account.
  const ports = (isDemoRun() ? [configured] : [...wanted, configured, ...standardPorts]).map(
    readPort,
  );
  return [...new Set(ports)].filter((port) => port > 0);
}

/** The host to test. Defaults to localhost, which the demo always uses. */
export function resolveIbHost(wanted: string): string {
  return (!isDemoRun() && wanted.trim()) || '127.0.0.1';
}

/** Tries each port in turn until the API answers there with an account that is accepted. */
export async function discoverIBConnection(
  ports: readonly number[],
  question: Omit<IbProbeQuestion, 'port'>,
  accepts: (found: FoundIbApi) => boolean = () => true,
): Promise<IbDiscovery> {
  const attemptedPorts: number[] = [];
  const reasons: string[] = [];
  const refusals: string[] = [];
  for (const port of ports) {
    attemptedPorts.push(port);
    const { success, error, answered, ...answer } = await runIBProbe({ ...question, port });
    if (success) {
      const found = { ...answer, success, port, attemptedPorts };
      if (accepts(found)) return found;
      continue;
    }
    const reason = `${port}: ${error || 'Connection failed.'}`;
    (answered ? refusals : reasons).push(reason);
  }
  const messages = refusals.length > 0 ? refusals : reasons;
  return { success: false, attemptedPorts, error: messages.join(' | ') };
}

export interface IbPortQuestion extends Omit<IbProbeQuestion, 'port'> {
  /** Tried first. */
  preferredPort: number;
  accepts: (found: FoundIbApi) => boolean;
}

/**
 * Detects the API port of Interactive Brokers without saving it. Returns a failure if there is
 * none. At night that goes on for hours, so Python is started only for ports that accept connections.
 */
export async function detectIBPort({
  preferredPort,
  accepts,
  ...question
}: IbPortQuestion): Promise<IbDiscovery> {
  const ports = normalizePortCandidates([preferredPort]);
  const areOpen = await Promise.all(ports.map((port) => isListening(question.host, port)));
  const openPorts = ports.filter((_, index) => areOpen[index]);
  const found = await discoverIBConnection(openPorts, question, accepts);
  return found.success ? found : { ...found, attemptedPorts: ports };
}
