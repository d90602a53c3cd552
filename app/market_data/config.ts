/** Market data settings, read at each use because they change while the app runs. */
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
      historical: usesIb ? ['ib', 'yf', 'alpaca'] : ['yf', 'alpaca'],
      delayed: ['yf'],
      simulation: [],
    },
  };
}
