import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { EventName, IBApi } from '@stoqey/ib';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { Line } from './helper-process';
import {
  exits,
  gateway,
  openOrders,
  placed,
  readAccount,
  readTrades,
  runServiceForEachTest,
  service,
  startGateway,
  startService,
  stopBoth,
  submit,
  ticket,
} from './ib-service-fixture';

runServiceForEachTest();

describe('when the Gateway disconnects', () => {
  test('an order without a reply is reported as uncertain and never retried', async () => {
    // Waiting for a first answer makes the silence hit the order and not the service's start.
    await service.ask('ping');
    gateway.fallSilent();
    // The promise is kept and not awaited, because the silent Gateway gives no reply that could
    // settle it. The wait below proves that the order has arrived before the restart; otherwise
    // the test could pass with an order that was never sent.
    const answer = submit({ ...ticket, limitPrice: 90 });
    await vi.waitFor(() => expect(placed()).toHaveLength(1));
    await gateway.restart(300);
    expect(await answer).toMatchObject({
      success: false,
      error: expect.stringContaining('peer closed connection') as string,
      outcome: 'unknown',
    });
    gateway.fallSilent(false);
    // Rejected while the Gateway is down; the service reconnects by itself.
    await vi.waitFor(async () => expect(await openOrders()).toHaveLength(1));
    // startService passes three client ids, so three clients mean that the service is completely
    // back. Checking the count of placed orders before that could miss an order repeated on
    // reconnection.
    await vi.waitFor(() => expect(gateway.connectedClients()).toHaveLength(3));
    expect(placed()).toHaveLength(1);
    // The uncertain order is still open and holds id 1, so the next one gets 2.
    expect(await submit({ ...ticket, limitPrice: 91 })).toMatchObject({
      orders: [{ orderId: 2, status: 'Submitted' }],
    });
    expect(service.complaints()).toContain('peer closed connection');
  });

  test('commands fail immediately, and nothing is sent later', async () => {
    await gateway.stop();
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({
        success: false,
        error: expect.stringContaining('API connection failed') as string,
      }),
    );
    expect(await submit(ticket)).toMatchObject({ success: false });
    await startGateway({ port: gateway.port });
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({ connected: true }),
    );
    expect(placed()).toEqual([]);
  });

  test('a Gateway without its link to IB counts as disconnected', async () => {
    await service.ask('ping');
    // The test neither stops nor restarts the Gateway here. The message with code 1100 alone must
    // turn the ping into an error that quotes its text, and the one with 1102 must turn it back.
    gateway.announce(1100, 'Connectivity between IB and the workstation has been lost.');
    const lost = expect.stringContaining('Not connected to IB: Connectivity') as string;
    await vi.waitFor(async () => expect(await service.ask('ping')).toMatchObject({ error: lost }));
    gateway.announce(1102, 'Connectivity has been restored - data maintained.');
    await vi.waitFor(async () =>
      expect(await service.ask('ping')).toMatchObject({ connected: true }),
    );
  });
});

test('keeps the New York day’s fills when the Gateway’s own day ends, and over a restart', async () => {
  await stopBoth();
  const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-ib-'));
  // Vitest runs this after the afterEach hooks and also when the test fails, so stopBoth has ended
  // the service before its folder is deleted.
  onTestFinished(() => rmSync(dataRoot, { recursive: true }));
  // Ahead, so that no midnight in New York can come between the fills and the reads.
  await startGateway({ now: () => Date.now() + 43_200_000 });
  startService({ dataRoot });
  await submit(ticket);
  // From here on the service has to supply the fill itself: first from the running process, then
  // after a reconnection, and last in a new process that shares nothing with the old one but
  // dataRoot.
  gateway.startNewDay();
  const readFills = async () => (await readTrades()).executions;
  const first = { quantity: 100, price: 100, commission: 1 };
  expect(await readFills()).toMatchObject([first]);
  await gateway.restart();
  await vi.waitFor(async () => expect(await readFills()).toMatchObject([first]));
  await service.stop();
  startService({ dataRoot });
  expect(await readFills()).toMatchObject([first]);
  // The fills can be read before the connections are complete, so this waits for all three before
  // the correction and the next order.
  await vi.waitFor(() => expect(gateway.connectedClients()).toHaveLength(3));

  // A correction replaces its fill and adds none: the list holds 100 shares at 100.5 and then the
  // new 7, and the position is 100 + 7 = 107, not 207.
  gateway.correctLastFill(100.5);
  await submit({ ...ticket, quantity: 7 });
  expect(await readFills()).toMatchObject([{ ...first, price: 100.5 }, { quantity: 7 }]);
  expect(await readAccount()).toMatchObject({ positions: [{ position: 107 }] });
});

test('estimates the fill of an exit that nobody saw, and that the Gateway lists no more', async () => {
  await stopBoth();
  const dataRoot = mkdtempSync(path.join(tmpdir(), 'nimbrel-ib-'));
  onTestFinished(() => rmSync(dataRoot, { recursive: true }));
  // The Gateway's clock reads this variable through a closure, so adding to it below moves the
  // Gateway's time by an hour.
  let now = Date.now();
  await startGateway({ now: () => now });
  startService({ dataRoot });
  // The entry's limit equals the price of 100, so it fills and leaves the two exits open. GTC lets
  // them outlive the day that ends below.
  await submit({ ...ticket, ...exits, tif: 'GTC' });
  await vi.waitFor(async () => expect(await readTrades()).toMatchObject({ openCount: 2 }));
  await service.stop();
  now += 3_600_000;
  // The order of steps matters. The service is already stopped, so nobody sees 111 pass the
  // take-profit at 110, and the new day then removes the fill from the Gateway's lists.
  gateway.setPrice('AAPL', 111);
  gateway.startNewDay();
  // The app closes again before the bars have come that tell which exit has filled.
  gateway.holdHistory();
  startService({ dataRoot });
  // Without the bars the service knows that no exit is open any more, but it lists the entry's
  // fill alone and doesn't guess the exit yet.
  await vi.waitFor(async () =>
    expect(await readTrades()).toMatchObject({ openCount: 0, executions: [{}] }),
  );
  await service.stop();
  gateway.holdHistory(false);
  startService({ dataRoot });
  const readFills = async () => (await service.ask('get_executions_since')).executions as Line[];
  const entry = { action: 'BUY', quantity: 100, price: 100 };
  // The estimate takes the exit's limit of 110, not the 111 that the market reached, and is marked
  // by its flag and by the start of its id.
  const exit = {
    action: 'SELL',
    quantity: 100,
    price: 110,
    execId: expect.stringMatching(/^estimate-/) as string,
    isEstimated: true,
  };
  // The profit checked next is (110 - 100) × 100 = 1000. A precision of -1 accepts a difference
  // below 5, which leaves room for the commission of 1.
  await vi.waitFor(async () => expect(await readFills()).toMatchObject([entry, exit]));
  // The average cost may include the entry's commission.
  expect((await readFills())[1]!.realizedPnL).toBeCloseTo(1000, -1);
  // Another connection must not add a second estimate for the same exit, so the count stays at
  // two.
  await gateway.restart();
  await vi.waitFor(async () => expect(await readFills()).toHaveLength(2));
});

test('a read-only Gateway returns and takes no orders, and the error names the switch', async () => {
  gateway.setReadOnly();
  await gateway.restart();
  await vi.waitFor(() => expect(gateway.connectedClients()).toHaveLength(3));
  const error = expect.stringContaining('clear Read-Only API') as string;
  expect(await readTrades()).toMatchObject({ success: false, ibCode: 321, error });
  expect(await submit(ticket)).toMatchObject({ success: false, outcome: 'refused', error });
  // readTrades and readAccount send the same request and pick different parts of the answer, so a
  // failure of the trades must leave the account readable.
  expect(await readAccount()).toMatchObject({ success: true });
});

test('reads and trades while the Gateway sends no end of its empty lists', async () => {
  // The restart makes the service read the lists anew without their end messages. If it insisted
  // on those, the reads below would not succeed.
  gateway.omitEnds('openOrders', 'executions', 'completedOrders');
  await gateway.restart();
  await vi.waitFor(async () =>
    expect(await readTrades()).toMatchObject({ success: true, openCount: 0, executions: [] }),
  );
  gateway.setLiquidity(0);
  await submit(ticket);
  expect(await readTrades()).toMatchObject({ openCount: 1, completedCount: 0 });
  gateway.setLiquidity(Infinity);
  gateway.setPrice('AAPL', 100);
  expect(await readTrades()).toMatchObject({ openCount: 0, executions: [{ quantity: 100 }] });
});

test('uses a client id as soon as another program releases it', async () => {
  await service.stop();
  // 910 is the id that startService passes as --client-id. The holder must have it before the
  // service starts, hence the wait for nextValidId, whose listener is added before connecting so
  // that the event can't be missed.
  const holder = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId: 910 });
  const ready = new Promise((resolve) => holder.once(EventName.nextValidId, resolve));
  holder.connect();
  await ready;
  startService();
  expect(await service.ask('ping')).toMatchObject({
    success: false,
    ibCode: 326,
    error: expect.stringContaining('client id is already in use') as string,
  });
  holder.disconnect();
  await vi.waitFor(async () =>
    expect(await service.ask('ping')).toMatchObject({ connected: true }),
  );
});

test("tells how far the computer's clock is ahead of IB's", async () => {
  await stopBoth();
  // A Gateway 300 seconds behind makes the computer 300 seconds ahead. Delay on the way can add to
  // the measured difference, so the check sets a lower bound and no upper one.
  await startGateway({ now: () => Date.now() - 300_000 });
  startService();
  await service.ask('ping');
  const { clockAheadSeconds } = await readAccount();
  expect(clockAheadSeconds).toBeGreaterThanOrEqual(300);
});
