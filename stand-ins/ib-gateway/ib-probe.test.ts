import { createServer, type AddressInfo } from 'node:net';
import { EventName, IBApi } from '@stoqey/ib';
import { expect, test } from 'vitest';
import { startHelper } from './helper-process';
import { startIbGatewayStandIn } from './index';

async function probe(port: number) {
  const helper = startHelper('ib_onboarding_probe.py', [
    '--host',
    '127.0.0.1',
    '--port',
    port,
    '--client-id',
    7,
    '--timeout',
    1,
  ]);
  // The lines are complete only once the process has ended and its output is closed.
  await helper.ended;
  return helper.lines;
}

test.each([
  ['DU1234567', 'paper account'],
  ['U7654321', 'live account'],
])('detects the API of account %s and disconnects', async (account, sample) => {
  const gateway = await startIbGatewayStandIn({ accountId: account });
  // Another program may use the client id; the port still counts as detected.
  const holder = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 7 });
  // The holder must be connected before the probe starts, so that id 7 is really taken.
  const ready = new Promise((resolve) => holder.once(EventName.nextValidId, resolve));
  holder.connect();
  await ready;
  // The latency differs from run to run, so any number will do.
  const latencyMs = expect.any(Number) as number;
  const answer = { success: true, sample, account, latencyMs };
  // Comparing the whole array also ensures that the probe prints just one line.
  expect(await probe(gateway.port)).toEqual([{ ...answer, isReadOnly: false }]);
  gateway.setReadOnly();
  expect(await probe(gateway.port)).toEqual([{ ...answer, isReadOnly: true }]);
  // Only the holder is left: the probe has closed its own connections and not pushed out the
  // holder.
  expect(gateway.connectedClients()).toEqual([7]);
  holder.disconnect();
  await gateway.stop();
});

test("reports IB's own reason for a rejected connection", async () => {
  const gateway = await startIbGatewayStandIn({ prices: {} });
  const text = 'Paper trading disclaimer must first be accepted for API connection.';
  gateway.refuseConnections({ code: 10141, text });
  expect(await probe(gateway.port)).toMatchObject([
    { success: false, answered: true, error: `API connection failed: ${text}` },
  ]);
  await gateway.stop();
});

test('distinguishes a closed port, a silent one and another service', async () => {
  const servers = [
    createServer((socket) => socket.on('error', () => undefined).resume()),
    createServer((socket) => socket.resume().end('HTTP/1.1 400 Bad Request\r\n\r\n')),
  ];
  const [silent, other] = await Promise.all(
    servers.map(async (server) => {
      // Port 0 lets the system choose a free port, which is read afterwards.
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
      return (server.address() as AddressInfo).port;
    }),
  );
  expect(await probe(silent!)).toMatchObject([
    { success: false, error: 'No API answer within 1 seconds.' },
  ]);
  const failed = expect.stringContaining('API connection failed') as string;
  expect(await probe(other!)).toMatchObject([{ success: false, error: failed }]);
  // Once the servers have closed, the same port number serves as the closed port.
  await Promise.all(servers.map((server) => new Promise((resolve) => server.close(resolve))));
  expect(await probe(other!)).toMatchObject([{ success: false, error: failed }]);
});
