import { isDemoRun } from '../platform/demo';
import { readText } from '../shared/value-readers';
import { readConfiguredIbPort } from './config';
import { runIBProbe, type IbProbeQuestion } from './ib-probe';

/** As they are installed: the workstation's for play money and real money, then IB Gateway's. */
const standardPorts = [7497, 7496, 4002, 4001];

export type IbDiscovery =
  | {
      success: true;
      port: number;
      /** In order; the one that answered stands last. */
      attemptedPorts: number[];
      latencyMs?: number;
      /** What answered: `paper account` or `live account`. */
      sample?: string;
      /** The interpreter that asked. */
      python?: string;
    }
  | {
      success: false;
      attemptedPorts: number[];
      /** Why the API refused, else one reason for each port. */
      error: string;
    };

/** The whole number that a text begins with, as users and settings write ports. */
function readPort(value: unknown): number {
  const port = Number.parseInt(readText(value), 10);
  return port >= 1 && port <= 65_535 ? port : 0;
}

/** The wanted ports first, then that of the settings, then the standard ones; each once. */
export function normalizePortCandidates(wanted: readonly unknown[]): number[] {
  const configured = readConfiguredIbPort();
  // The demo's own port leads to its stand-in; any other may lead to a real account.
  const ports = (isDemoRun() ? [configured] : [...wanted, configured, ...standardPorts]).map(
    readPort,
  );
  return [...new Set(ports)].filter((port) => port > 0);
}

/** The host to test: this computer for a blank one, and always in the demo. */
export function resolveIbHost(wanted: string): string {
  return (!isDemoRun() && wanted.trim()) || '127.0.0.1';
}

/** Asks at one port after the other until the API answers. */
export async function discoverIBConnection(
  ports: readonly number[],
  question: Omit<IbProbeQuestion, 'port'>,
): Promise<IbDiscovery> {
  const attemptedPorts: number[] = [];
  const reasons: string[] = [];
  const refusals: string[] = [];
  for (const port of ports) {
    attemptedPorts.push(port);
    const { success, error, answered, ...found } = await runIBProbe({ ...question, port });
    if (success) return { ...found, success, port, attemptedPorts };
    const reason = `${port}: ${error || 'Connection failed.'}`;
    (answered ? refusals : reasons).push(reason);
  }
  const told = refusals.length > 0 ? refusals : reasons;
  return { success: false, attemptedPorts, error: told.join(' | ') };
}

export interface IbPortQuestion {
  host: string;
  /** Asked first. */
  preferredPort: number;
  clientId: number;
  /** Never asked. */
  excludedPorts?: readonly number[];
}

/** Where the API of Interactive Brokers answers. Writes nothing, and fails for no port. */
export function detectIBPort({
  host,
  preferredPort,
  clientId,
  excludedPorts = [],
}: IbPortQuestion): Promise<IbDiscovery> {
  const ports = normalizePortCandidates([preferredPort]).filter(
    (port) => !excludedPorts.includes(port),
  );
  return discoverIBConnection(ports, { host, clientId });
}
