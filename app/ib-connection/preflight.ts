import type { SendIbServiceCommand } from './commands';
import { isIbPortSet, readIbPreflightConfig } from './config';
import { textOfReply } from '../shared/api';
import type { CodedText } from '../shared/coded-texts';
import { errorText } from '../shared/errors';
import { isRecent } from '../shared/recency';
import type { IbConnectionState } from './state';

export interface IbPreflightOptions {
  ib: Pick<IbConnectionState, 'setError' | 'clearError' | 'getStatus'>;
  send: SendIbServiceCommand;
  /** Detects the API's port and sets it. Called if none is set. */
  findPort: () => Promise<unknown>;
  /** Called when a ping is the first to find the connection lost. */
  onLost: () => void;
  now?: () => number;
}

export type IbPreflight = ReturnType<typeof createIbPreflight>;

const never = { isReachable: false, at: -Infinity };

/** Pings the API before live prices are requested from Interactive Brokers. */
export function createIbPreflight({
  ib,
  send,
  findPort,
  onLost,
  now = Date.now,
}: IbPreflightOptions) {
  let last = never;
  let running: Promise<boolean> | null = null;
  let connection = 0;

  /** Returns the error, or null. */
  async function ping(): Promise<CodedText | null> {
    if (!isIbPortSet()) await findPort();
    if (!isIbPortSet()) return { text: 'IB_PORT is required for IB market data.' };
    try {
      const answer = await send('ping', {}, readIbPreflightConfig().timeoutMs);
      if (answer.success && answer.connected) return null;
      const silent = 'IB service ping did not report an active connection.';
      return answer.success ? { text: silent } : textOfReply(answer, silent);
    } catch (error) {
      return errorText(error, 'IB connection preflight failed.');
    }
  }

  async function run(): Promise<boolean> {
    const asked = connection;
    const wasLost = ib.getStatus().blocked;
    const error = await ping();
    const isReachable = error === null;
    if (connection !== asked) return isReachable;
    running = null;
    if (isReachable) ib.clearError();
    else ib.setError(error);
    last = { isReachable, at: now() };
    if (!isReachable && !wasLost) onLost();
    return isReachable;
  }

  return {
    /** Returns whether the API responds, and records that in the connection state. Never rejects. */
    check: async (): Promise<boolean> => {
      if (running) return running;
      if (isRecent(last.at, readIbPreflightConfig().ttlMs, now())) return last.isReachable;
      running = run();
      return running;
    },
    /** Records a loss that was detected elsewhere, which skips the next pings. */
    noteLoss(): void {
      last = { isReachable: false, at: now() };
    },
    /** Clears the cached result, because the connection has changed. */
    forget(): void {
      connection += 1;
      last = never;
      running = null;
    },
  };
}
