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

/** Where the API of Interactive Brokers answers. Ask at each connection: the port may be found late. */
export function getIbAddress(env: Environment = process.env): { host: string; port: number } {
  return {
    host: env['IB_HOST'] || '127.0.0.1',
    port: Number(env['IB_PORT'] || env['IB_PORT_DEFAULT']) || 7497,
  };
}

export function getMostSimulatedBars(env: Environment = process.env): number {
  return Number(env['SIMULATION_MAX_HISTORICAL_BARS']) || 5000;
}
