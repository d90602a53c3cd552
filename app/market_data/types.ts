/** Interfaces between the parts of the market data service. Server only. */
import type {
  HistoricalBarsPayload,
  HistoricalBarsRequest,
  ProviderBarsPayload,
} from '../shared/historical-bars';
import type {
  MarketDataCapability,
  MarketDataMode,
  MarketDataProviderId,
  MarketDataProviderSelfReport,
  MarketDataRoutes,
  ProviderRuntimeStatus,
  RealtimeSelection,
} from '../shared/market-data-providers';

export interface MarketDataProvider {
  readonly id: MarketDataProviderId;
  /** Display name, also at the start of messages about the provider. */
  readonly label: string;
  readonly capabilities: MarketDataCapability[];
  readonly dataMode: MarketDataMode;
  /** Delay behind the market in seconds, or 0. */
  readonly dataDelay: number;
  /** Checks only settings and files, never the network. */
  health(): MarketDataProviderSelfReport;
  /** Rejects with a message for the user. Aborting the request ends its helper process. */
  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<ProviderBarsPayload>;
  /** Only if `capabilities` includes `realtime`. The stream isn't started yet. */
  createRealtimeStream?(handlers: RealtimeStreamHandlers): RealtimeStream;
}

/** A live feed for any number of symbols, usually a helper process that exchanges JSON lines. */
export interface RealtimeStream {
  isRunning(): boolean;
  /** Does nothing while the feed is running. `onExit` reports a feed that can't be started. */
  start(): void;
  /**
   * Starts the feed if needed. The bar size is the length of the base bars in seconds, as text; a
   * feed may ignore it. Throws if the feed is ending.
   */
  subscribe(symbol: string, barSize: string): void;
  /** Never throws. */
  unsubscribe(symbol: string): void;
  /** Never throws. `start` resumes the stream. */
  stop(): void;
}

export interface RealtimeStreamHandlers {
  onMessage: (message: RealtimeStreamMessage) => void;
  /** The feed may still be running. */
  onError: (error: Error) => void;
  /** The feed has ended: `isRunning` returns false from now on. */
  onExit: (exit: StreamExitEvent) => void;
}

export interface StreamExitEvent {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why the feed couldn't be started, as a message for the user. */
  reason?: string;
}

/**
 * One line of a feed. Ticks and bars keep the source's field names; `normalizeTick` and
 * `normalizeBar` parse them.
 */
export interface RealtimeStreamMessage {
  /** `stalled`: the symbol's prices stand still until its next tick or bar. */
  type: 'subscribed' | 'unsubscribed' | 'stalled' | 'error' | 'tick' | 'bar';
  /** An error without a symbol concerns the whole feed. */
  symbol?: string;
  /** Why it is stalled, or the error. */
  message?: string;
  /** The tick also counts as a short bar, so it has open, high and low. */
  aggregateBar?: boolean;
  [field: string]: unknown;
}

/** Which providers serve what, according to the current settings. */
export interface MarketDataConfig {
  profile: 'auto' | 'yf';
  routes: MarketDataRoutes;
}

/** How a request can choose its provider. */
export type ProviderChoice = Pick<
  HistoricalBarsRequest,
  'symbol' | 'provider' | 'dataProvider' | 'marketDataProvider' | 'dataMode' | 'profile'
>;

/** Selects the provider of a live subscription. */
export interface RealtimeProviderSelector {
  resolveChain(capability: MarketDataCapability, request?: ProviderChoice): MarketDataProviderId[];
  selectRealtimeProvider(
    request: ProviderChoice & { excludeProviders?: Iterable<string> },
  ): RealtimeSelection<MarketDataProvider>;
}

/** Serves historical bars to the rest of the server. */
export interface HistoricalBarsSource {
  /** A failure resolves with `success` false. Rejects only when aborted. */
  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<HistoricalBarsPayload>;
}

/** Reads and reports whether the providers can be reached. */
export interface MarketDataHooks {
  getProviderRuntimeStatus: (providerId: MarketDataProviderId) => ProviderRuntimeStatus;
  /** The provider failed. A symbol without bars is no failure. */
  onProviderFailure: (provider: MarketDataProvider, message: string) => void;
  /** The provider's reply was used. */
  onProviderSuccess: (provider: MarketDataProvider) => void;
}
