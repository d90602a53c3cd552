import type { CodedText } from './coded-texts';

export type MarketDataProviderId = 'ib' | 'yf' | 'alpaca' | 'simulation';

/** Those with data of their own, in order of preference. */
export const MARKET_DATA_PROVIDERS: readonly MarketDataProviderId[] = ['ib', 'yf', 'alpaca'];

export type MarketDataCapability =
  'realtime' | 'historical' | 'delayed' | 'fundamentals' | 'simulation';

export type MarketDataMode = 'realtime' | 'delayed' | 'historical' | 'simulation';

/** The providers tried for each kind of request, in order of preference. */
export type MarketDataRoutes = Record<
  'realtime' | 'historical' | 'delayed' | 'simulation',
  MarketDataProviderId[]
>;

/** The provider of a piece of market data, and its delay. */
export interface MarketDataSource {
  provider: MarketDataProviderId;
  providerLabel: string;
  dataMode: MarketDataMode;
  /** Seconds behind the market, 0 for none. */
  dataDelay: number;
}

/** A provider's report of its own configuration. Some providers add fields of their own. */
export interface MarketDataProviderSelfReport {
  provider: MarketDataProviderId;
  label: string;
  /** It is fully configured. */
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
  /** The same for the user's language. */
  errorText?: CodedText;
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
  runtimeErrorText?: CodedText;
  runtimeErrorAt: string | null;
}

export interface MarketDataStatusReport {
  success: true;
  profile: 'auto' | 'yf';
  routes: MarketDataRoutes;
  providers: (MarketDataProviderHealth & { activeRoutes: (keyof MarketDataRoutes)[] })[];
  timestamp: string;
}

/** The reply of GET `/api/market-data/providers`. */
export interface MarketDataStatusReply extends MarketDataStatusReport {
  /** Without Python there are no prices, whatever the providers report. */
  isPythonMissing: boolean;
}

/** The provider chosen for a live subscription, or why there is none. */
export interface RealtimeSelection<Provider> {
  provider: Provider | null;
  /** The whole chain considered, not only the part up to the choice. */
  chain: MarketDataProviderId[];
  /** One reason for each skipped provider. */
  errors: string[];
}
