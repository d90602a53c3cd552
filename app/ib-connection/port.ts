/** Detects the API port of Interactive Brokers: TWS and IB Gateway each have their own defaults. */
import {
  assertValidIbPort,
  readIbTradingMode,
  describeIbConnection,
  isBrokerChosen,
  isIbPortSet,
  readIbAddress,
  readIbClientIds,
} from './config';
import { readJsonRecordSync, replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { resolveRuntimeDataPath } from '../python-runtime';
import { errorMessage } from '../shared/errors';
import { isRecent } from '../shared/recency';
import { detectIBPort, type IbDiscovery } from './port-detection';

const logger = createLogger('IB Service');

/** Pages poll, and at night no API answers for hours. */
const PAUSE_AFTER_FAILURE_MS = 30_000;

/** The account that answered last, and where. */
interface LastAccount {
  host: string;
  port: number;
  account?: string;
}

export interface IbPortFinderOptions {
  /** Saves the detected port to the settings. */
  save: (port: number) => void;
  /** Keeps the last account over a restart. */
  file?: string;
  now?: () => number;
}

export type IbPortFinder = ReturnType<typeof createIbPortFinder>;

export function createIbPortFinder({
  save,
  file = resolveRuntimeDataPath('data', 'ib_last_account.json'),
  now = Date.now,
}: IbPortFinderOptions) {
  let search: Promise<number | null> | null = null;
  let failedAt: number | null = null;
  let otherPort: number | null = null;
  const stopping = new AbortController();
  let last = readJsonRecordSync(file) as LastAccount | null;

  /**
   * Never switches to another account: orders would go there, and exits would leave their positions
   * behind. The search follows the last account to other ports, until the user names another host or
   * port: then only that one counts. The account's trading mode must agree with the settings. Until
   * the user has chosen a broker or a port, that is paper.
   */
  async function detect(host: string, configuredPort: number): Promise<IbDiscovery> {
    const chosenPort = isIbPortSet() ? configuredPort : null;
    const isUntouched = !isIbPortSet() && !isBrokerChosen();
    const chosenMode = readIbTradingMode() ?? (isUntouched ? 'paper' : null);
    const known = chosenPort ? last : null;
    const hasMoved = known && (known.host !== host || known.port !== chosenPort);
    let answeringPort: number | null = null;
    const found = await detectIBPort({
      host,
      preferredPort: configuredPort,
      clientId: readIbClientIds().probing,
      signal: stopping.signal,
      accepts({ port, sample, account }) {
        const mode = sample === 'paper account' ? 'paper' : 'live';
        const isFollowed = !known || (known.account === account && !hasMoved);
        const isMeant = port === chosenPort || (isFollowed && (!chosenMode || mode === chosenMode));
        if (!isMeant) answeringPort ??= port;
        return isMeant;
      },
    });
    otherPort = found.success ? null : answeringPort;
    return found;
  }

  function remember(account: LastAccount): void {
    last = account;
    try {
      replaceFileSync(file, JSON.stringify(account));
    } catch (error) {
      logger.warn('Failed to store the last account:', error);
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
    remember({ host, port: found.port, account: found.account });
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
    /** Where the last search found an account, but not the one that it follows. */
    getOtherPort: () => otherPort,
    /** Allows the next search immediately. */
    forgetFailure: () => void (failedAt = null),
    /** Ends a running search, whose next port would otherwise start another process. */
    stop: (): void => stopping.abort(),
  };
}
