import { expect, test } from 'vitest';
import { getMarketDataConfig } from './config';
import { findProviderId, resolveProviderChain } from './provider-chains';
import type { ProviderChoice } from './types';

const withIb = getMarketDataConfig({});
const withoutIb = getMarketDataConfig({ BROKER_PROFILE: 'alpaca' });

const all = 'ib yf alpaca';
test.each<[ProviderChoice, string[]]>([
  // Chains for realtime and historical data with IB as the broker, then without.
  [{}, ['ib yf', all, 'yf', 'yf alpaca']],
  [{ provider: 'auto', dataMode: 'live' }, ['ib yf', all, 'yf', 'yf alpaca']],
  [{ provider: 'Alpaca' }, ['alpaca', 'alpaca', 'alpaca', 'alpaca']],
  [{ dataProvider: 'IBKR' }, [all, all, all, all]],
  [{ profile: 'yahoo-finance' }, ['yf alpaca', 'yf alpaca', 'yf alpaca', 'yf alpaca']],
  [{ dataProvider: 'xyz', marketDataProvider: 'ib' }, ['ib yf', all, 'yf', 'yf alpaca']],
  [{ dataMode: ' Delayed' }, ['ib yf', 'yf', 'yf', 'yf']],
  [{ symbol: 'btc-usd' }, ['yf', 'yf alpaca', 'yf', 'yf alpaca']],
  [{ symbol: 'BTC-USD', dataProvider: 'alpaca' }, Array(4).fill('yf alpaca')],
  [{ symbol: 'BTC-USD', provider: 'ib' }, ['ib', 'ib', 'ib', 'ib']],
])('resolves the provider chains of %j', (request, chains) => {
  const resolved = [withIb, withoutIb].flatMap((config) =>
    (['realtime', 'historical'] as const).map((capability) =>
      resolveProviderChain(capability, request, config).join(' '),
    ),
  );
  expect(resolved).toEqual(chains);
});

test('recognizes providers by their aliases', () => {
  const names = ['Interactive Brokers', 'Yahoo Finance', 'YF', 'Alpaca Market Data', ' ib '];
  expect(names.map(findProviderId)).toEqual(['ib', 'yf', 'yf', 'alpaca', 'ib']);
  const unknown = ['', 'simulation', 'constructor', undefined, ['ib']];
  expect(unknown.map(findProviderId)).toEqual(unknown.map(() => null));
});

test('Interactive Brokers comes first only if it is the broker', () => {
  const profiles = [undefined, '', 'IB', 'ib', 'simulation'].map(
    (BROKER_PROFILE) => getMarketDataConfig({ BROKER_PROFILE }).routes.realtime[0],
  );
  expect(profiles).toEqual(['ib', 'ib', 'ib', 'ib', 'yf']);
});
