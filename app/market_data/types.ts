/** What the parts of the market-data service promise each other. Only the server sees these. */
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

/** One source of market data. */
export interface MarketDataProvider {
  readonly id: MarketDataProviderId;
  /** Begins every text about the provider that a user reads. */
  readonly label: string;
  readonly capabilities: MarketDataCapability[];
  readonly dataMode: MarketDataMode;
  /** Seconds behind the market, 0 for none. */
  readonly dataDelay: number;
  /** Answers at once: it looks at settings and files, never at the network. */
  health(): MarketDataProviderSelfReport;
  /** Fails with a message that the user can read. An aborted request ends its helper process. */
  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<ProviderBarsPayload>;
  /** Only where `capabilities` holds `realtime`. The stream isn't started yet. */
  createRealtimeStream?(handlers: RealtimeStreamHandlers): RealtimeStream;
}

/** One live feed for any number of symbols: mostly a helper process that speaks lines of JSON. */
export interface RealtimeStream {
  isRunning(): boolean;
  /** Does nothing while the feed runs. Throws when it can't be started. */
  start(): void;
  /**
   * Starts the feed when needed. The bar size is the length of the base bars in seconds, as text;
   * a feed may ignore it. Throws when the feed can't be started or written to.
   */
  subscribe(symbol: string, barSize: string): void;
  /** Never throws. */
  unsubscribe(symbol: string): void;
  /** Never throws; `start` takes the stream up again. */
  stop(): void;
}

export interface RealtimeStreamHandlers {
  onMessage: (message: RealtimeStreamMessage) => void;
  /** The feed may go on running. */
  onError: (error: Error) => void;
  /** The feed ended: `isRunning` is false from here on. */
  onExit: (exit: StreamExitEvent) => void;
}

export interface StreamExitEvent {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/**
 * One line of a feed. The figures of a tick or a bar are as the feed wrote them: `normalizeTick`
 * and `normalizeBar` read them.
 */
export interface RealtimeStreamMessage {
  type: 'subscribed' | 'unsubscribed' | 'error' | 'tick' | 'bar';
  /** An error without a symbol concerns the whole feed. */
  symbol?: string;
  /** Of an error. */
  message?: string;
  /** The tick also counts as a short bar, so it holds open, high and low. */
  aggregateBar?: boolean;
  [field: string]: unknown;
}

/** Which providers serve what, as the settings of this moment have it. */
export interface MarketDataConfig {
  profile: 'auto' | 'yf';
  routes: MarketDataRoutes;
}

/** What a request may say about who is to serve it. */
export interface ProviderChoice {
  symbol?: string;
  /** Names one provider: that one alone, without fallback. */
  provider?: string;
  /** Names a provider whose chain is used. */
  dataProvider?: string;
  marketDataProvider?: string;
  /** `delayed`, `live`, `auto` or the name of a provider. */
  dataMode?: string;
  profile?: string;
}

/** How a live subscription finds its provider. */
export interface RealtimeProviderSelector {
  resolveChain(capability: MarketDataCapability, request?: ProviderChoice): MarketDataProviderId[];
  selectRealtimeProvider(
    request: ProviderChoice & { excludeProviders?: Iterable<string> },
  ): RealtimeSelection<MarketDataProvider>;
}

/** Where everyone asks for bars of the past. */
export interface HistoricalBarsSource {
  /** A failure is an answer too, with `success` false. Rejects only when aborted. */
  getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<HistoricalBarsPayload>;
}

/** What the router asks and tells those who know whether a provider can be reached. */
export interface MarketDataHooks {
  getProviderRuntimeStatus: (providerId: MarketDataProviderId) => ProviderRuntimeStatus;
  /** The provider refused or failed. That a symbol has no bars is no failure. */
  onProviderFailure: (provider: MarketDataProvider, message: string) => void;
  /** The provider's answer was used. */
  onProviderSuccess: (provider: MarketDataProvider) => void;
}
