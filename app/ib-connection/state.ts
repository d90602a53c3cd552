/**
 * Whether Interactive Brokers can be reached, as all sides of the server last saw it: a failure seen
 * by one takes its market data out of the chains for all, a success of any brings it back.
 */
import type { ProviderRuntimeStatus } from '../shared/market-data-providers';

/** A failure with one of these in its text is a lost connection. Others leave the state alone. */
const connectionFailure =
  /peer closed connection|not connected|connectionrefusederror|connect call failed|api connection failed|make sure api port/i;

const reachable: ProviderRuntimeStatus = {
  available: true,
  blocked: false,
  status: 'ok',
  error: null,
  errorAt: null,
};

/**
 * The Gateway's refusal of a request. While its API is read only, its first setting, every question
 * about orders ends so, and the connection stands.
 */
const REQUEST_REFUSED = 321;

/** How a question to Interactive Brokers ended. */
export interface IbCommandResult {
  success: boolean;
  error?: string;
  /** IB's own number of what it refused. */
  code?: number | null;
}

export interface IbConnectionState {
  /** Records a connection error, whatever its text. */
  setError: (message?: string) => void;
  clearError: () => void;
  /** Records the text only when it tells of a lost connection, and answers whether it does. */
  detectError: (text: string) => boolean;
  /**
   * A success clears the state. Any failure counts as a lost connection, or with
   * `connectionErrorOnly` one that says so: a refused order doesn't.
   */
  markResult: (result: IbCommandResult, options?: { connectionErrorOnly?: boolean }) => void;
  getStatus: () => ProviderRuntimeStatus;
}

export interface IbConnectionStateOptions {
  /** After each recorded error. */
  onError?: () => void;
  now?: () => number;
}

export function createIbConnectionState({
  onError,
  now = Date.now,
}: IbConnectionStateOptions = {}): IbConnectionState {
  let status = reachable;

  function setError(message?: string): void {
    status = {
      available: false,
      blocked: true,
      status: 'disconnected',
      error: message || 'IB connection is unavailable.',
      errorAt: new Date(now()).toISOString(),
    };
    onError?.();
  }

  function clearError(): void {
    status = reachable;
  }

  function detectError(text: string): boolean {
    const isConnectionError = connectionFailure.test(text);
    if (isConnectionError) setError(text.trim());
    return isConnectionError;
  }

  return {
    setError,
    clearError,
    detectError,
    markResult({ success, error = '', code }, { connectionErrorOnly = false } = {}) {
      if (success) clearError();
      else if (connectionErrorOnly || code === REQUEST_REFUSED) detectError(error);
      else setError(error);
    },
    getStatus: () => status,
  };
}

interface Provider {
  readonly id: string;
}

/** Lets market data read and write the state. Other providers have no connection to lose. */
export function followMarketData(ib: IbConnectionState) {
  const isIb = ({ id }: Provider) => id === 'ib';
  const clear = (provider: Provider) => {
    if (isIb(provider)) ib.clearError();
  };
  return {
    getProviderRuntimeStatus: (id: string) => (id === 'ib' ? ib.getStatus() : reachable),
    onProviderFailure(provider: Provider, message: string) {
      if (isIb(provider)) ib.detectError(message);
    },
    onProviderSuccess: clear,
    onConnectionError(provider: Provider, message: string) {
      if (isIb(provider)) ib.setError(message);
    },
    onConnectionClear: clear,
  };
}
