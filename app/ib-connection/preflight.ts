import type { SendIbServiceCommand } from './commands';
import { isIbPortSet, readIbPreflightConfig } from './config';
import { errorMessage } from '../shared/errors';
import type { IbConnectionState } from './state';

export interface IbPreflightOptions {
  ib: Pick<IbConnectionState, 'setError' | 'clearError' | 'getStatus'>;
  send: SendIbServiceCommand;
  /** Looks for the API's port when none is set yet, and sets it. */
  findPort: () => Promise<unknown>;
  /** Interactive Brokers has come or gone. */
  onChange: () => void;
  now?: () => number;
}

export interface IbPreflight {
  /** Returns whether the API responds, and records that in the connection state. Never rejects. */
  check: () => Promise<boolean>;
  /** Something else has found the connection lost, so there is no need to ask for a while. */
  noteLoss: () => void;
  /** The connection is another one from now on. */
  forget: () => void;
}

const never = { isReachable: false, at: -Infinity };

/** Asks before live prices are wanted from Interactive Brokers. */
export function createIbPreflight({
  ib,
  send,
  findPort,
  onChange,
  now = Date.now,
}: IbPreflightOptions): IbPreflight {
  let last = never;
  let running: Promise<boolean> | null = null;
  let connection = 0;

  /** Returns the error message, or null. */
  async function ping(): Promise<string | null> {
    if (!isIbPortSet()) await findPort();
    if (!isIbPortSet()) return 'IB_PORT is required for IB market data.';
    try {
      const answer = await send('ping', {}, readIbPreflightConfig().timeoutMs);
      if (answer.success && answer.connected) return null;
      const error = answer.success ? '' : answer.error;
      return error || 'IB service ping did not report an active connection.';
    } catch (error) {
      return errorMessage(error, 'IB connection preflight failed.');
    }
  }

  async function run(): Promise<boolean> {
    const asked = connection;
    const wasReachable = last.isReachable;
    const wasLost = ib.getStatus().blocked;
    const error = await ping();
    const isReachable = error === null;
    if (connection !== asked) return isReachable;
    running = null;
    if (isReachable) ib.clearError();
    else ib.setError(error);
    last = { isReachable, at: now() };
    if (isReachable !== wasReachable || isReachable === wasLost) onChange();
    return isReachable;
  }

  return {
    async check() {
      if (running) return running;
      if (now() - last.at < readIbPreflightConfig().ttlMs) return last.isReachable;
      running = run();
      return running;
    },
    noteLoss() {
      last = { isReachable: false, at: now() };
    },
    forget() {
      connection += 1;
      last = never;
      running = null;
    },
  };
}
