import { expect, test } from 'vitest';
import type { MarketDataProvider } from '../market_data';
import { createIbConnectionState, followMarketData } from './state';

const provider = (id: string) => ({ id }) as MarketDataProvider;
const available = { available: true, blocked: false, status: 'ok', error: null, errorAt: null };
const lostSince = (error: string) => ({
  available: false,
  blocked: true,
  status: 'disconnected',
  error,
  errorText: { text: error },
  errorAt: '2026-01-05T15:00:00.000Z',
});

function createState() {
  return createIbConnectionState({ now: () => Date.parse('2026-01-05T15:00:00Z') });
}

test.each([
  ['ConnectionRefusedError(111, "Connect call failed (\'127.0.0.1\', 7497)")\n', true],
  ['Peer closed connection.', true],
  ['NOT CONNECTED', true],
  ['API connection failed: TimeoutError()', true],
  ['Make sure API port on TWS/IBG is open', true],
  ['Request timed out', false],
  ['No security definition has been found', false],
  [' \n', false],
])('"%s" is a connection error: %s', (text, isLost) => {
  const ib = createState();
  expect(ib.detectError(text)).toBe(isLost);
  expect(ib.getStatus()).toEqual(isLost ? lostSince(text.trim()) : available);
});

const refusal = { success: false, error: 'The limit is too far from the market.', ibCode: 201 };
const readOnly = { success: false, error: 'The API is in Read-Only mode.', ibCode: 321 };
test.each([
  ['a refused change', refusal, { connectionErrorOnly: true }, null],
  ['a read that fails', { success: false, error: 'No answer.', ibCode: null }, {}, 'No answer.'],
  ['a read that fails without a word', { success: false }, {}, 'IB connection is unavailable.'],
  [
    'a change without a connection',
    { success: false, error: 'Not connected to IB.' },
    {},
    'Not connected to IB.',
  ],
  ['a Gateway that is read only', readOnly, {}, null],
])('after %s, only a connection error blocks Interactive Brokers', (_, result, options, error) => {
  const ib = createState();
  ib.markResult(result, options);
  expect(ib.getStatus().error).toBe(error);
  ib.markResult({ success: true });
  expect(ib.getStatus()).toEqual(available);
});

test('only Interactive Brokers’ market data reads and writes the state', () => {
  const ib = createState();
  const hooks = followMarketData(ib);
  hooks.onProviderFailure(provider('yf'), 'not connected');
  hooks.onConnectionError(provider('yf'), 'stream ended');
  hooks.onProviderFailure(provider('ib'), 'Unknown contract');
  expect(ib.getStatus()).toEqual(available);

  // Any stream error is a connection error.
  hooks.onConnectionError(provider('ib'), 'Unknown reason');
  hooks.onConnectionClear(provider('yf'));
  hooks.onProviderSuccess(provider('alpaca'));
  expect(hooks.getProviderRuntimeStatus('ib')).toEqual(lostSince('Unknown reason'));
  expect(hooks.getProviderRuntimeStatus('yf')).toEqual(available);
  hooks.onConnectionClear(provider('ib'));
  expect(hooks.getProviderRuntimeStatus('ib')).toEqual(available);

  ib.setError('');
  expect(ib.getStatus().error).toBe('IB connection is unavailable.');
  hooks.onProviderSuccess(provider('ib'));
  expect(ib.getStatus()).toEqual(available);
});
