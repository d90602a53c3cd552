/** Detects the API port of Interactive Brokers: TWS and IB Gateway each have their own defaults. */
import {
  assertValidIbPort,
  ibPorts,
  readIbTradingMode,
  describeIbConnection,
  isBrokerChosen,
  isIbPortSet,
  readIbAddress,
  readIbClientIds,
} from './config';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { detectIBPort, type IbDiscovery } from './port-detection';

const logger = createLogger('IB Service');

/** Each port costs a Python start, and at night no API answers for hours. */
const PAUSE_AFTER_FAILURE_MS = 30_000;

type TradingMode = keyof typeof ibPorts;
const tradingModes: TradingMode[] = ['paper', 'live'];

type Found = Extract<IbDiscovery, { success: true }>;
const modeOf = ({ sample }: Found): TradingMode => (sample === 'paper account' ? 'paper' : 'live');

export interface IbPortFinderOptions {
  /** Saves the detected port to the settings. */
  save: (port: number) => void;
  now?: () => number;
}

export type IbPortFinder = ReturnType<typeof createIbPortFinder>;

export function createIbPortFinder({ save, now = Date.now }: IbPortFinderOptions) {
  let search: Promise<number | null> | null = null;
  let failedAt: number | null = null;
  const stopping = new AbortController();
  /** What has answered so far, by port. */
  const known = new Map<number, Found>();

  /**
   * Never switches to another account: orders would go there, and exits would leave their positions
   * behind. Both the settings and the account that last answered at the port must allow the new one.
   * Until the user has chosen a broker or a port, only a paper account is accepted.
   */
  async function detect(host: string, configuredPort: number): Promise<IbDiscovery> {
    const chosenPort = isIbPortSet() ? configuredPort : null;
    const isUntouched = !isIbPortSet() && !isBrokerChosen();
    const chosenMode = readIbTradingMode() ?? (isUntouched ? 'paper' : null);
    const last = known.get(configuredPort);
    const isAllowed = (mode: TradingMode) =>
      [chosenMode, last && modeOf(last)].every((one) => !one || one === mode);
    const excludedPorts = [
      ...tradingModes.filter((mode) => !isAllowed(mode)).flatMap((mode) => ibPorts[mode]),
      // The user has chosen another one since.
      ...(chosenPort && !last ? known.keys() : []),
    ].filter((port) => port !== chosenPort);
    const question = {
      host,
      preferredPort: configuredPort,
      clientId: readIbClientIds().probing,
      signal: stopping.signal,
    };
    for (;;) {
      const found = await detectIBPort({ ...question, excludedPorts });
      if (!found.success) return found;
      const { port, account } = found;
      const isSame = !last || last.account === account;
      if (port === chosenPort || (isSame && isAllowed(modeOf(found)))) {
        known.set(port, found);
        return found;
      }
      excludedPorts.push(port);
    }
  }

  async function run(): Promise<number | null> {
    const connection = describeIbConnection();
    assertValidIbPort();
    const { host, port: configuredPort } = readIbAddress();
    const found = await detect(host, configuredPort);
    // The settings have changed since the search began.
    if (describeIbConnection() !== connection) return run();
    if (!found.success) {
      const tried = found.attemptedPorts.join(', ');
      logger.warn(
        `Port auto-detect found no IBKR API (tried ${tried}). Using configured port ${configuredPort}.`,
      );
      failedAt = now();
      return null;
    }
    failedAt = null;
    if (found.port !== configuredPort) {
      logger.info(
        `IBKR API detected on port ${found.port} instead of configured ${configuredPort}. ` +
          'Switching and saving.',
      );
    }
    if (found.port !== configuredPort || !isIbPortSet()) save(found.port);
    return found.port;
  }

  return {
    /**
     * Returns the port where the API answers, or null. Concurrent searches are shared, and there is a
     * pause after a failed one.
     */
    find: async (): Promise<number | null> => {
      if (search) return search;
      if (failedAt !== null && isRecent(failedAt, PAUSE_AFTER_FAILURE_MS, now())) return null;
      search = run()
        .catch((error: unknown) => {
          if (stopping.signal.aborted) return null;
          logger.warn('Port auto-detect failed:', errorMessage(error, 'unknown reason'));
          failedAt = now();
          return null;
        })
        .finally(() => (search = null));
      return search;
    },
    /** Allows the next search immediately. */
    forgetFailure: () => void (failedAt = null),
    /** Ends a running search, whose next port would otherwise start another process. */
    stop: (): void => stopping.abort(),
  };
}
