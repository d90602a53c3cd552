/*
 * Tests which error texts count as a lost connection, and which provider events may change the
 * shared state. The clock is fixed, so whole status objects can be compared, including `errorAt`.
 */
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
  // The text is stored trimmed, so the first case loses its line break. A text that doesn't match
  // leaves the state untouched.
  expect(ib.getStatus()).toEqual(isLost ? lostSince(text.trim()) : available);
});

test('only Interactive Brokers’ market data reads and writes the state', () => {
  const ib = createState();
  const hooks = followMarketData(ib);
  // The text would count as a lost connection, but it comes from another provider. Below, the
  // provider is right and the text doesn't match.
  hooks.onProviderFailure(provider('yf'), 'not connected');
  hooks.onConnectionError(provider('yf'), 'stream ended');
  hooks.onProviderFailure(provider('ib'), 'Unknown contract');
  expect(ib.getStatus()).toEqual(available);

  // Any stream error is a connection error.
  hooks.onConnectionError(provider('ib'), 'Unknown reason');
  // Another provider's recovery says nothing about this connection, so the error must survive both
  // calls.
  hooks.onConnectionClear(provider('yf'));
  hooks.onProviderSuccess(provider('alpaca'));
  expect(hooks.getProviderRuntimeStatus('ib')).toEqual(lostSince('Unknown reason'));
  expect(hooks.getProviderRuntimeStatus('yf')).toEqual(available);
  hooks.onConnectionClear(provider('ib'));
  expect(hooks.getProviderRuntimeStatus('ib')).toEqual(available);

  // An empty text still records a loss, with a general message in its place.
  ib.setError('');
  expect(ib.getStatus().error).toBe('IB connection is unavailable.');
  hooks.onProviderSuccess(provider('ib'));
  expect(ib.getStatus()).toEqual(available);
});
