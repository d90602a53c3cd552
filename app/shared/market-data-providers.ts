export type MarketDataProviderId = 'ib' | 'yf' | 'alpaca' | 'simulation';

export type MarketDataCapability =
  'realtime' | 'historical' | 'delayed' | 'fundamentals' | 'simulation';

export type MarketDataMode = 'realtime' | 'delayed' | 'historical' | 'simulation';

/** The providers tried for each kind of request, in order of preference. */
export type MarketDataRoutes = Record<
  'realtime' | 'historical' | 'delayed' | 'simulation',
  MarketDataProviderId[]
>;

/** Who delivers a piece of market data, and how late. */
export interface MarketDataSource {
  provider: MarketDataProviderId;
  providerLabel: string;
  dataMode: MarketDataMode;
  /** Seconds behind the market, 0 for none. */
  dataDelay: number;
}

/** What a provider says of its own configuration. Single providers add fields of their own. */
export interface MarketDataProviderSelfReport {
  provider: MarketDataProviderId;
  label: string;
  /** Nothing that it needs is missing. */
  available: boolean;
  capabilities: MarketDataCapability[];
  dataMode: MarketDataMode;
  /** Seconds. */
  dataDelay: number;
  missingCredentials: string[];
  missingFiles: string[];
}

/** Whether a provider can be reached at this moment. */
export interface ProviderRuntimeStatus {
  available: boolean;
  blocked: boolean;
  status: 'ok' | 'disconnected';
  error: string | null;
  /** ISO 8601 UTC. */
  errorAt: string | null;
}

export interface MarketDataProviderHealth extends MarketDataProviderSelfReport {
  configured: boolean;
  operational: boolean;
  /** Both configured and operational. */
  available: boolean;
  runtimeStatus: string;
  runtimeError: string | null;
  runtimeErrorAt: string | null;
}

/** The reply of GET `/api/market-data/providers`. */
export interface MarketDataStatusReport {
  success: true;
  profile: 'auto' | 'yf';
  routes: MarketDataRoutes;
  providers: (MarketDataProviderHealth & { activeRoutes: (keyof MarketDataRoutes)[] })[];
  timestamp: string;
}

/** The provider chosen for a live subscription, or why there is none. */
export interface RealtimeSelection<Provider> {
  provider: Provider | null;
  /** The whole chain considered, not only the part up to the choice. */
  chain: MarketDataProviderId[];
  /** One reason for each provider passed over. */
  errors: string[];
}
