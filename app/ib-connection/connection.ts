/**
 * Interactive Brokers as the server reaches it: the service that trades there, the port where the
 * API answers, and what all sides know of the connection.
 */
import type { AppSettings } from '../app-settings';
import { createLogger } from '../platform/logger';
import type { SendIbServiceCommand } from './commands';
import { createIbPortFinder } from './port';
import { createIbPreflight } from './preflight';
import { createIbServiceLink, type IbServiceLinkOptions } from './service-link';
import { createIbConnectionState, type IbConnectionState } from './state';

const logger = createLogger('IB Service');

/** Errors come in showers: each poll of a page finds the connection lost again. */
const SEARCH_INTERVAL_MS = 30_000;

export interface IbConnectionOptions {
  settings: Pick<AppSettings, 'readSavedSettings' | 'writeSavedSettings'>;
  /** Receives the events that the service pushes. */
  onEvent: IbServiceLinkOptions['onEvent'];
  /** The API was found on another port: who holds on to settings must read them again. */
  refreshRuntime: () => void;
  /** Live prices can be had from Interactive Brokers again, or no longer. */
  onChange: () => void;
  now?: () => number;
}

export interface IbConnection extends IbConnectionState {
  sendIBServiceCommand: SendIbServiceCommand;
  /** Checks whether live prices are available, and records that in the state. */
  probe: () => Promise<boolean>;
  /** Looks for the port of the API, and saves it when it is another one than the settings say. */
  findPort: () => Promise<number | null>;
  /** Fails all pending commands. The next command starts the service again. */
  resetIBPersistentService: (reason: string) => void;
  stop: () => void;
}

export function createIbConnection({
  settings,
  onEvent,
  refreshRuntime,
  onChange,
  now = Date.now,
}: IbConnectionOptions): IbConnection {
  let searchedAt = -Infinity;

  const state = createIbConnectionState({
    onError() {
      preflight.noteLoss();
      void followPort();
    },
    now,
  });
  const ports = createIbPortFinder({ save: savePort, now });
  const link = createIbServiceLink({ ib: state, prepare: ports.find, onEvent, now });
  const preflight = createIbPreflight({
    ib: state,
    send: link.send,
    findPort: ports.find,
    onChange,
    now,
  });

  function savePort(port: number): void {
    const values = { IB_PORT: String(port) };
    // At once for this run, whether or not it can be saved. Nothing else changes while the app runs.
    Object.assign(process.env, values);
    try {
      settings.writeSavedSettings({ ...settings.readSavedSettings(), ...values });
    } catch (error) {
      logger.warn('Failed to persist auto-detected IB port:', error);
    }
    // The error was the old port's, and live streams reconnect right now.
    state.clearError();
    refreshRuntime();
  }

  function reset(reason: string): void {
    ports.forgetFailure();
    link.reset(reason);
    preflight.forget();
  }

  /** The workstation may have given way to IB Gateway, which has another port. */
  async function followPort(): Promise<void> {
    if (now() - searchedAt < SEARCH_INTERVAL_MS) return;
    searchedAt = now();
    const port = await ports.find();
    const oldPort = link.getPort();
    if (port !== null && oldPort !== null && port !== oldPort) {
      reset(`IBKR API detected on port ${port}; reconnecting.`);
    }
  }

  return {
    ...state,
    sendIBServiceCommand: link.send,
    probe: preflight.check,
    findPort: ports.find,
    resetIBPersistentService: reset,
    stop: link.stop,
  };
}
