/** Market data settings, read at each use because they change while the app runs. */
import { MARKET_DATA_PROVIDERS } from '../shared/market-data-providers';
import type { MarketDataConfig } from './types';

type Environment = NodeJS.ProcessEnv;

/**
 * Only customers of Interactive Brokers get its data, so it is in the chains only if it is the
 * broker.
 */
export function getMarketDataConfig(env: Environment = process.env): MarketDataConfig {
  const broker = (env['BROKER_PROFILE'] ?? '').trim().toLowerCase() || 'ib';
  const usesIb = broker === 'ib';
  return {
    profile: usesIb ? 'auto' : 'yf',
    routes: {
      realtime: usesIb ? ['ib', 'yf'] : ['yf'],
      historical: MARKET_DATA_PROVIDERS.filter((id) => usesIb || id !== 'ib'),
      delayed: ['yf'],
      simulation: [],
    },
  };
}
