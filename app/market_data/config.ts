/** The settings of the market-data service, read at each use: they change while the app runs. */
import type { MarketDataConfig } from './types';

type Environment = NodeJS.ProcessEnv;

/** Interactive Brokers' data belongs to its customers: it comes first for them alone. */
export function getMarketDataConfig(env: Environment = process.env): MarketDataConfig {
  const broker = (env['BROKER_PROFILE'] ?? '').trim().toLowerCase() || 'ib';
  const usesIb = broker === 'ib';
  return {
    profile: usesIb ? 'auto' : 'yf',
    routes: {
      realtime: usesIb ? ['ib', 'yf'] : ['yf'],
      historical: usesIb ? ['ib', 'yf', 'alpaca'] : ['yf', 'alpaca'],
      delayed: ['yf'],
      simulation: [],
    },
  };
}
