/*
 * Tests the status and reconnect routes over a served application, with a real connection state
 * whose reset is replaced by a mock. The one state object lives through the whole run, so each
 * status case first sets or clears its error. The clock is fixed, which makes `errorAt`
 * predictable.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { serveRoutes } from '../../tests/helpers/area-routes';
import { registerIbConnectionRoutes } from './routes';
import { createIbConnectionState } from './state';

const reset = vi.fn();
const refreshRuntime = vi.fn();
const errorAt = '2026-01-05T15:00:00.000Z';
const ib = createIbConnectionState({ now: () => Date.parse(errorAt) });
/**
 * The copy with a mocked reset still reads the same state, because the state's methods are
 * closures and don't depend on `this`.
 */
const { call, stop } = await serveRoutes('/api/', (application) =>
  registerIbConnectionRoutes(application, {
    ib: { ...ib, resetIBPersistentService: reset },
    refreshRuntime,
  }),
);
afterAll(stop);

test.each([
  [
    ['7497', ''],
    { connected: true, status: 'OK', error: null, errorAt: null },
    { connected: true, status: 'ok', routed: 'eligible', error: null, errorAt: null },
  ],
  [
    ['7497', 'not connected'],
    { connected: false, status: 'Disconnected from IB', error: 'not connected', errorAt },
    {
      connected: false,
      status: 'disconnected',
      routed: 'skipped',
      error: 'not connected',
      errorAt,
    },
  ],
  [
    ['', ''],
    {
      connected: false,
      status: 'IB_PORT is not configured',
      errorAt: null,
      error: 'IB_PORT is required for broker/account APIs.',
    },
    {
      connected: false,
      status: 'IB_PORT is not configured',
      errorAt: null,
      routed: 'eligible',
      error: 'IB_PORT is required for IB market data.',
    },
  ],
])('reports the status for port and error %j', async ([port, error], ibApi, marketData) => {
  vi.stubEnv('IB_PORT', port);
  // An empty text stands for a working connection. Clearing is needed then, since the previous row
  // may have left its error behind.
  if (error) ib.setError(error);
  else ib.clearError();
  // Without a port the state itself can still be available, which is why the last row expects
  // `connected: false` together with `routed: 'eligible'`.
  expect((await call('ib-status')).body).toEqual({
    success: true,
    ibApi,
    marketData: { provider: 'ib', ...marketData },
    timestamp: expect.any(String) as string,
  });
});

test('a reconnect resets the connection before it replies, and returns the reason of a failure', async () => {
  const reconnect = () => call('ib-connection/reconnect', undefined, 'POST');
  expect(await reconnect()).toMatchObject({ status: 200, body: { success: true } });
  // The old service must be gone before other services reload their settings.
  expect(reset).toHaveBeenCalledBefore(refreshRuntime);
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Throws after the reset has already succeeded, which shows that an error in the second step
  // also turns the whole reply into a 500.
  refreshRuntime.mockImplementation(() => {
    throw new Error('No Python was found.');
  });
  // The thrown error's own text is returned, not the route's general fallback text.
  expect(await reconnect()).toEqual({
    status: 500,
    body: { success: false, error: 'No Python was found.' },
  });
});
