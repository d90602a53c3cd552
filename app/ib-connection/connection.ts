/**
 * The server's connection to Interactive Brokers: the persistent service, port detection and the
 * shared connection state.
 */
import type { AppSettings } from '../app-settings';
import { createLogger } from '../platform/logger';
import { textOfReply } from '../shared/api';
import { codedText } from '../shared/coded-texts';
import type { SendIbServiceCommand } from './commands';
import { describeIbConnection } from './config';
import { createIbPortFinder } from './port';
import { createIbPreflight } from './preflight';
import { createIbServiceLink, type IbServiceLinkOptions } from './service-link';
import { createIbConnectionState } from './state';
import { isRecent } from '../shared/recency';

const logger = createLogger('IB Service');

/** Pages poll, so one lost connection causes many errors. */
const SEARCH_INTERVAL_MS = 30_000;

export interface IbConnectionOptions {
  settings: Pick<AppSettings, 'mergeSettings'>;
  /** Receives the events that the service pushes. */
  onEvent: IbServiceLinkOptions['onEvent'];
  /** Called when the API was found on another port, so that cached settings are reloaded. */
  refreshRuntime: () => void;
  /** Called when live prices from Interactive Brokers become available or unavailable. */
  onChange: () => void;
  now?: () => number;
}

export type IbConnection = ReturnType<typeof createIbConnection>;

export function createIbConnection({
  settings,
  onEvent,
  refreshRuntime,
  onChange,
  now = Date.now,
}: IbConnectionOptions) {
  let searchedAt = -Infinity;

  const state = createIbConnectionState({
    onError() {
      preflight.noteLoss();
      void followPort();
    },
    onRestored: onChange,
    now,
  });
  const ports = createIbPortFinder({ save: savePort, now });
  const link = createIbServiceLink({ ib: state, prepare: ports.find, onEvent, now });
  /**
   * Records whether IB can be reached; a refused command says nothing about that. Without a connection,
   * the error names the port where an account answers.
   */
  const send: SendIbServiceCommand = async (...command) => {
    const reply = await link.send(...command);
    if (reply.success) state.clearError();
    if (reply.success || reply.outcome !== 'notSent') return reply;
    const port = ports.getOtherPort();
    const reason = port === null ? textOfReply(reply) : codedText('IB_OTHER_PORT', { port });
    state.detectError(reason);
    const { text: error, ...translation } = reason;
    return { ...reply, error, ...translation };
  };

  const preflight = createIbPreflight({
    ib: state,
    send,
    findPort: ports.find,
    onLost: onChange,
    now,
  });

  function savePort(port: number): void {
    const values = { IB_PORT: String(port) };
    // Applies to this run even if saving fails.
    Object.assign(process.env, values);
    try {
      settings.mergeSettings(values);
    } catch (error) {
      logger.warn('Failed to persist auto-detected IB port:', error);
    }
    // The error belonged to the old port, and live streams are about to reconnect.
    state.clearError();
    refreshRuntime();
  }

  function reset(reason: string): void {
    ports.forgetFailure();
    link.reset(reason);
    preflight.forget();
    state.noteTradingMode(null);
  }

  /** The user may have switched from TWS to IB Gateway, which uses another port. */
  async function followPort(): Promise<void> {
    if (isRecent(searchedAt, SEARCH_INTERVAL_MS, now())) return;
    searchedAt = now();
    const port = await ports.find();
    const connection = link.getConnection();
    if (port !== null && connection !== null && connection !== describeIbConnection()) {
      reset(`IBKR API detected on port ${port}; reconnecting.`);
    }
  }

  /** Call it after a save: resets the service if its connection is lost, or no longer the right one. */
  function followSettings(reason: string): void {
    const isCurrent = link.getConnection() === describeIbConnection();
    if (!isCurrent || state.getStatus().blocked) reset(reason);
  }

  return {
    ...state,
    sendIBServiceCommand: send,
    /** Checks whether live prices are available, and records the result in the state. */
    probe: preflight.check,
    /** Looks for the API's port, and saves it if it differs from the settings. */
    findPort: ports.find,
    /** Rejects all pending commands. The next command restarts the service. */
    resetIBPersistentService: reset,
    followSettings,
    stop: (): void => {
      ports.stop();
      link.stop();
    },
  };
}
