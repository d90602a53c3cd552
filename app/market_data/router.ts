import {
  UNSUPPORTED_SYMBOL,
  type HistoricalBarsPayload,
  type HistoricalBarsRequest,
} from '../shared/historical-bars';
import type {
  MarketDataCapability,
  MarketDataProviderHealth,
  MarketDataProviderId,
  MarketDataRoutes,
  MarketDataStatusReport,
  RealtimeSelection,
} from '../shared/market-data-providers';
import { normalizeSymbol } from '../shared/symbols';
import { getMarketDataConfig } from './config';
import { fetchAlongChain, fetchFromProvider } from './fetch-along-chain';
import { createRefusalPayload } from './historical-payloads';
import { findProviderId, resolveProviderChain } from './provider-chains';
import type {
  HistoricalBarsSource,
  MarketDataHooks,
  MarketDataProvider,
  ProviderChoice,
  RealtimeProviderSelector,
} from './types';

export interface MarketDataRouterOptions extends MarketDataHooks {
  /** In the order of the status report. */
  providers: MarketDataProvider[];
}

/**
 * Entry point to market data. Resolves which providers may serve a request, in which order, and
 * which are available. Keeps no state, so changed settings apply from the next call.
 */
export class MarketDataRouter implements RealtimeProviderSelector, HistoricalBarsSource {
  private readonly providers: Map<MarketDataProviderId, MarketDataProvider>;

  constructor(private readonly options: MarketDataRouterOptions) {
    this.providers = new Map(options.providers.map((provider) => [provider.id, provider]));
  }

  private readHealth = (provider: MarketDataProvider): MarketDataProviderHealth => {
    const own = provider.health();
    const runtime = this.options.getProviderRuntimeStatus(provider.id);
    const operational = runtime.available && !runtime.blocked;
    return {
      ...own,
      configured: own.available,
      operational,
      available: own.available && operational,
      runtimeStatus: runtime.status,
      runtimeError: runtime.error || null,
      runtimeErrorText: runtime.errorText,
      runtimeErrorAt: runtime.errorAt || null,
    };
  };

  private findProviders(
    capability: MarketDataCapability,
    request: ProviderChoice,
  ): MarketDataProvider[] {
    return resolveProviderChain(capability, request, getMarketDataConfig())
      .map((id) => this.providers.get(id))
      .filter((provider) => provider !== undefined)
      .filter((provider) => provider.capabilities.includes(capability));
  }

  resolveChain(
    capability: MarketDataCapability,
    request: ProviderChoice = {},
  ): MarketDataProviderId[] {
    return this.findProviders(capability, request).map(({ id }) => id);
  }

  providerStatus(): MarketDataStatusReport {
    const { profile, routes } = getMarketDataConfig();
    const routeNames = Object.keys(routes) as (keyof MarketDataRoutes)[];
    return {
      success: true,
      profile,
      routes,
      providers: this.options.providers.map((provider) => ({
        ...this.readHealth(provider),
        activeRoutes: routeNames.filter((name) => routes[name].includes(provider.id)),
      })),
      timestamp: new Date().toISOString(),
    };
  }

  selectRealtimeProvider(
    request: ProviderChoice & { excludeProviders?: Iterable<string> },
  ): RealtimeSelection<MarketDataProvider> {
    const excluded = [...(request.excludeProviders ?? [])].map(findProviderId);
    const candidates = this.findProviders('realtime', request).filter(
      ({ id }) => !excluded.includes(id),
    );
    const chain = candidates.map(({ id }) => id);
    const errors: string[] = [];
    for (const provider of candidates) {
      const health = this.readHealth(provider);
      if (health.available) return { provider, chain, errors };
      const missing = [...health.missingCredentials, ...health.missingFiles].join(', ');
      const reason = health.runtimeError ?? `missing ${missing || 'availability'}`;
      errors.push(`${provider.label}: ${reason}`);
    }
    return { provider: null, chain, errors };
  }

  async getHistoricalBars(
    request: HistoricalBarsRequest,
    signal?: AbortSignal,
  ): Promise<HistoricalBarsPayload> {
    const symbol = normalizeSymbol(request.symbol);
    if (!/^[A-Z0-9]/.test(symbol)) {
      const error = `"${request.symbol ?? ''}" is not a symbol.`;
      return createRefusalPayload(request, [], { error, code: UNSUPPORTED_SYMBOL });
    }
    const chain = this.findProviders('historical', request);
    const chainRequest = {
      request: { ...request, symbol },
      chain,
      readHealth: this.readHealth,
      hooks: this.options,
      signal,
    };
    const [named] = findProviderId(request.provider) ? chain : [];
    return named ? fetchFromProvider(named, chainRequest) : fetchAlongChain(chainRequest);
  }
}

export function createMarketDataRouter(options: MarketDataRouterOptions): MarketDataRouter {
  return new MarketDataRouter(options);
}
