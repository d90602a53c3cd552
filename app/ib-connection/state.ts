/**
 * Whether Interactive Brokers is reachable, shared by the whole server. A failure removes its
 * market data from every provider chain; any success restores it.
 */
import { codedText, type CodedText } from '../shared/coded-texts';
import type { ProviderRuntimeStatus } from '../shared/market-data-providers';
import type { TradingMode } from '../shared/onboarding';

/** Error texts of a lost connection. Other errors leave the state unchanged. */
const connectionFailure =
  /peer closed connection|not connected|connectionrefusederror|connect call failed|api connection failed|make sure api port/i;

const reachable: ProviderRuntimeStatus = {
  available: true,
  blocked: false,
  status: 'ok',
  error: null,
  errorAt: null,
};

export type IbConnectionState = ReturnType<typeof createIbConnectionState>;

export interface IbConnectionStateOptions {
  /** Called after each recorded error. */
  onError?: () => void;
  /** Called when an error has ended. */
  onRestored?: () => void;
  now?: () => number;
}

const readMessage = (message: string | CodedText): CodedText =>
  typeof message === 'string' ? { text: message.trim() } : message;

export function createIbConnectionState({
  onError,
  onRestored,
  now = Date.now,
}: IbConnectionStateOptions = {}) {
  let status = reachable;
  let tradingMode: TradingMode | null = null;

  /** Records a connection error with any text. */
  function setError(message: string | CodedText = ''): void {
    const given = readMessage(message);
    const errorText = given.text ? given : codedText('IB_CONNECTION_LOST');
    status = {
      available: false,
      blocked: true,
      status: 'disconnected',
      error: errorText.text,
      errorText,
      errorAt: new Date(now()).toISOString(),
    };
    onError?.();
  }

  function clearError(): void {
    const wasLost = status.blocked;
    status = reachable;
    if (wasLost) onRestored?.();
  }

  /** Records the text if it describes a lost connection, and returns whether it does. */
  function detectError(message: string | CodedText): boolean {
    const given = readMessage(message);
    const isConnectionError = connectionFailure.test(given.text);
    if (isConnectionError) setError(given);
    return isConnectionError;
  }

  return {
    setError,
    clearError,
    detectError,
    getStatus: (): ProviderRuntimeStatus => status,
    /** Of the connected account; null while unknown. */
    getTradingMode: () => tradingMode,
    noteTradingMode: (mode: TradingMode | null) => void (tradingMode = mode),
  };
}

interface Provider {
  readonly id: string;
}

/** Connects the market data providers to the state. Only Interactive Brokers has one. */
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
