import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createIbConnection, type IbConnection } from '../../../ib-connection';
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { startIbGatewayStandIn, type IbGatewayStandIn } from '../../../../stand-ins/ib-gateway';
import { ticket } from '../../../../stand-ins/ib-gateway/ib-service-fixture';
import { getBrokerConfig } from '../../config';
import type { BrokerAccount } from '../../types';
import { IBBrokerProvider } from './provider';

const stop = { ...ticket, side: 'sell', orderType: 'stop', stopPrice: 95, limitPrice: 94.9 };
const order = stop as unknown as ManualOrderPayload;

let ib: IbConnection;
let paper: IbGatewayStandIn;
let live: IbGatewayStandIn;

beforeEach(async () => {
  for (const method of ['info', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => undefined);
  }
  vi.stubEnv('BROKER_PROFILE', 'ib');
  vi.stubEnv('IB_TRADING_MODE', '');
  const prices = { AAPL: 100 };
  paper = await startIbGatewayStandIn({ prices });
  live = await startIbGatewayStandIn({ prices, accountId: 'U7654321' });
  ib = createIbConnection({
    settings: { mergeSettings: () => undefined },
    refreshRuntime: () => undefined,
    onEvent: () => undefined,
    onChange: () => undefined,
  });
});
afterEach(async () => {
  ib.stop();
  await Promise.all([paper.stop(), live.stop()]);
  vi.unstubAllEnvs();
});

function choose(gateway: IbGatewayStandIn): void {
  vi.stubEnv('IB_PORT', String(gateway.port));
  ib.followSettings('Settings changed.');
}

async function open(gateway: IbGatewayStandIn): Promise<BrokerAccount> {
  choose(gateway);
  return new IBBrokerProvider(ib).openAccount(getBrokerConfig());
}

test.each([
  ['the settings name another port', async () => choose(live)],
  [
    'another login answers at the same port',
    async () => {
      await Promise.all([paper.logOut(), live.logOut()]);
      await live.logIn(paper.port);
    },
  ],
])('once %s, nothing meant for the old account is done in the new one', async (_, change) => {
  await (await open(live)).submitOrder(order);
  const account = await open(paper);
  const { orders } = await account.submitOrder({ ...order, orderRef: 'refused' });
  // The order in the other account has the same id.
  const { orderId } = orders[0]!;
  expect(live.orders).toMatchObject([{ orderId }]);
  // One that IB refuses is cancelled by us, should it come to life.
  paper.refuseNow('refused', { code: 201, text: 'No stop today.' });
  await vi.waitFor(() => expect(paper.orders).toMatchObject([{ status: 'Cancelled' }]));

  await change();
  for (const attempt of [
    () => account.submitOrder(order),
    () => account.cancelOrder(orderId),
    () => account.modifyOrder(orderId, { price: 90 }),
    () => account.read(),
    () => account.listFills!(0),
  ]) {
    await vi.waitFor(() =>
      expect(attempt()).rejects.toMatchObject({ code: 'OTHER_ACCOUNT', outcome: 'notSent' }),
    );
  }
  await vi.waitFor(() => expect(live.connectedClients()).toHaveLength(3));
  const next = await new IBBrokerProvider(ib).openAccount(getBrokerConfig());
  expect(next.accountKey).toBe('U7654321');
  expect(await next.read()).toMatchObject({
    account: { tradingMode: 'live' },
    trades: { openOrders: [{ orderId, auxPrice: 95 }], refusedOrders: [] },
  });
  expect(live.orders).toMatchObject([{ status: 'PreSubmitted', auxPrice: 95 }]);
});
