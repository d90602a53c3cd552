/** Resolves the providers of a request, in order of preference. */
import {
  MARKET_DATA_PROVIDERS,
  type MarketDataCapability,
  type MarketDataProviderId,
  type MarketDataRoutes,
} from '../shared/market-data-providers';
import { isCryptoPair } from '../shared/symbols';
import { readText } from '../shared/value-readers';
import type { MarketDataConfig, ProviderChoice } from './types';

const otherNames = new Map<string, MarketDataProviderId>([
  ['ibkr', 'ib'],
  ['interactive_brokers', 'ib'],
  ['interactivebrokers', 'ib'],
  ['yahoo', 'yf'],
  ['yahoo_finance', 'yf'],
  ['yahoofinance', 'yf'],
  ['yfinance', 'yf'],
  ['alpaca_historical', 'alpaca'],
  ['alpaca_market_data', 'alpaca'],
  ['alpacamarketdata', 'alpaca'],
]);

/** Returns the provider for a name or alias such as "Yahoo Finance" or "IBKR", or null. */
export function findProviderId(name: unknown): MarketDataProviderId | null {
  const word = readText(name)
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_')
    .replace(/\W/g, '');
  return otherNames.get(word) ?? MARKET_DATA_PROVIDERS.find((id) => id === word) ?? null;
}

function chainFor(
  capability: MarketDataCapability,
  request: ProviderChoice,
  routes: MarketDataRoutes,
): MarketDataProviderId[] {
  const mode = request.dataMode || request.profile;
  const first =
    findProviderId(request.dataProvider || request.marketDataProvider) ?? findProviderId(mode);
  if (first) return MARKET_DATA_PROVIDERS.slice(MARKET_DATA_PROVIDERS.indexOf(first));
  if (capability === 'realtime') return routes.realtime;
  const isDelayed = capability === 'delayed' || mode?.trim().toLowerCase() === 'delayed';
  return isDelayed ? routes.delayed : routes.historical;
}

/** Doesn't check whether the providers support the capability. */
export function resolveProviderChain(
  capability: MarketDataCapability,
  request: ProviderChoice,
  { routes }: MarketDataConfig,
): MarketDataProviderId[] {
  const only = findProviderId(request.provider);
  if (only) return [only];
  const chain = chainFor(capability, request, routes);
  const isPairWithBars =
    isCryptoPair(request.symbol ?? '') && ['realtime', 'historical'].includes(capability);
  // Interactive Brokers uses other symbols for crypto pairs.
  return isPairWithBars ? ['yf', ...chain.filter((id) => id !== 'yf' && id !== 'ib')] : chain;
}
