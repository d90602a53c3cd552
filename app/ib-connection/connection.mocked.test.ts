import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startIbGatewayStandIn, type IbGatewayStandIn } from '../../stand-ins/ib-gateway';
import { createIbConnection, type IbConnection } from './connection';
import { detectIBPort } from './port-detection';

vi.mock('./port-detection');

let gateways: IbGatewayStandIn[];
let ib: IbConnection;
const settings = { mergeSettings: vi.fn() };
const refreshRuntime = vi.fn();

beforeEach(async () => {
  for (const method of ['info', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => undefined);
  }
  const start = () => startIbGatewayStandIn({ prices: { AAPL: 100 } });
  gateways = [await start(), await start()];
  vi.stubEnv('BROKER_PROFILE', 'ib');
  vi.stubEnv('IB_PORT', String(gateways[0]!.port));
  ib = createIbConnection({
    settings,
    refreshRuntime,
    onEvent: () => undefined,
    onChange: () => undefined,
  });
});
afterEach(async () => {
  // Goes before the gateways, whose loss would otherwise start a port search during teardown.
  ib.stop();
  for (const gateway of gateways) await gateway.stop();
  vi.unstubAllEnvs();
});

test('switches to the port where the API answers, even if it can’t be saved', async () => {
  const [first, second] = gateways as [IbGatewayStandIn, IbGatewayStandIn];
  // The mock reads this variable at each call, so assigning it later moves the API.
  let { port } = first;
  vi.mocked(detectIBPort).mockImplementation(async () => ({
    success: true,
    port,
    attemptedPorts: [port],
    sample: 'paper account',
  }));
  settings.mergeSettings.mockImplementation(() => {
    throw new Error('The disk is full.');
  });
  expect(await ib.sendIBServiceCommand('ping')).toMatchObject({ connected: true });
  // The detected port equals the configured one, so nothing is saved or reloaded.
  expect(refreshRuntime).not.toHaveBeenCalled();

  // Must precede the stop: a search that still found the old port would hold off the next one for
  // 30 seconds.
  ({ port } = second);
  await first.stop();
  await vi.waitFor(() => expect(refreshRuntime).toHaveBeenCalledOnce());
  // `savePort` sets the environment before it calls `mergeSettings`, so the port applies although
  // the mock throws.
  expect(process.env['IB_PORT']).toBe(String(port));
  expect(settings.mergeSettings).toHaveBeenCalledExactlyOnceWith({ IB_PORT: String(port) });
  expect(await ib.sendIBServiceCommand('ping')).toMatchObject({ connected: true });
  expect(second.connectedClients()).toContain(910);
  expect(ib.getStatus().available).toBe(true);
});

test('an error names the port where an account answers', async () => {
  const [first, second] = gateways as [IbGatewayStandIn, IbGatewayStandIn];
  vi.stubEnv('IB_TRADING_MODE', 'paper');
  vi.mocked(detectIBPort).mockImplementation(async ({ accepts }) => {
    const attemptedPorts = [first.port, second.port];
    const found = { success: true, port: second.port, attemptedPorts } as const;
    // This call is what makes the finder remember the second port for the error text. Paper mode
    // refuses a live account there.
    expect(accepts({ ...found, sample: 'live account' })).toBe(false);
    return { success: false, attemptedPorts, error: '' };
  });
  await first.logOut();
  const text = `An account answers on port ${second.port}`;
  expect(await ib.sendIBServiceCommand('get_account')).toMatchObject({
    outcome: 'notSent',
    error: expect.stringContaining(text) as string,
  });
  expect(ib.getStatus().error).toContain(text);
  await first.logIn();
  await vi.waitFor(async () =>
    expect(await ib.sendIBServiceCommand('get_account')).toMatchObject({ success: true }),
  );
  expect(ib.getStatus().error).toBe(null);
});

test('a save reconnects if it names another connection, or if the old one is lost', async () => {
  vi.mocked(detectIBPort).mockResolvedValue({ success: false, attemptedPorts: [], error: '' });
  const isKept = async () => {
    // A reset sets the trading mode to null, so a mode that survives shows that the service was
    // kept.
    ib.noteTradingMode('paper');
    ib.followSettings('Settings changed.');
    // Restarts the service after a reset, so that the next call starts from an open connection.
    await ib.sendIBServiceCommand('ping');
    return ib.getTradingMode() === 'paper';
  };
  await ib.sendIBServiceCommand('ping');
  expect(await isKept()).toBe(true);
  ib.setError('not connected');
  expect(await isKept()).toBe(false);
  vi.stubEnv('IB_PORT', String(gateways[1]!.port));
  expect(await isKept()).toBe(false);
  expect(gateways[1]!.connectedClients()).toContain(910);
});
