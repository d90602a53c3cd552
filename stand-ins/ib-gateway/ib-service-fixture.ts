/** Test fixture: the IB service connected to a stand-in Gateway. Each test gets a new pair. */
import { afterEach, beforeEach } from 'vitest';
import { readReply } from '../../app/ib-connection/service-texts';
import { startHelper, type HelperProcess, type Line } from './helper-process';
import { startIbGatewayStandIn, type IbGatewayOptions, type IbGatewayStandIn } from './index';

export { typedOrder } from './orders';

export const placingClient = 1233;
/**
 * The limit equals AAPL's starting price in startGateway, so this order fills unless a test lowers
 * the limit, moves the price or takes away the liquidity.
 */
export const ticket = {
  symbol: 'AAPL',
  side: 'buy',
  orderType: 'limit',
  quantity: 100,
  limitPrice: 100,
  stopPrice: null,
  takeProfitPrice: null,
  stopLossTriggerPrice: null,
  stopLossLimitPrice: null,
  stopLossQuantity: null,
  outsideRth: true,
  tif: 'DAY',
  orderRef: 'MANUAL-1',
};
export const exits = { takeProfitPrice: 110, stopLossTriggerPrice: 95, stopLossLimitPrice: 94.95 };

/**
 * Importers see each new value, because ES module exports are live bindings. A test must not keep
 * a copy across a restart.
 */
export let gateway: IbGatewayStandIn;
export let service: HelperProcess;

export async function startGateway(options: IbGatewayOptions = {}): Promise<void> {
  // The spread is shallow: a `prices` option replaces both default prices and isn't merged with
  // them.
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100, MSFT: 200 }, ...options });
}

/**
 * Needs a started Gateway, whose port goes into the arguments.
 */
export function startService({ listeningClient = 101, dataRoot = '' } = {}): void {
  const args = [
    '--host',
    '127.0.0.1',
    '--port',
    gateway.port,
    '--client-id',
    910,
    '--submit-client-id',
    placingClient,
    '--cancel-client-id',
    listeningClient,
  ];
  const helper = startHelper('ib_persistent_service.py', args, dataRoot);
  // Adds the account to each request and parses the reply. Parameters come last, so a test can
  // name another account.
  const ask = async (action: string, parameters: Line = {}) =>
    readReply(await helper.ask(action, { account: 'DU1234567', ...parameters })) as Line;
  // The copy shares the helper's `lines` array, so tests empty it in place.
  service = { ...helper, ask };
}

export async function stopBoth(): Promise<void> {
  // The service goes first, so that it doesn't see its Gateway vanish and try to reconnect.
  await service.stop();
  await gateway.stop();
}

export function runServiceForEachTest(): void {
  beforeEach(async () => {
    await startGateway();
    startService();
  });
  afterEach(stopBoth);
}

/** Orders and changes received by the Gateway, in order. */
export const placed = () =>
  gateway.received.filter(({ fields }) => fields[0] === '3').map(({ clientId }) => clientId);
export const submit = (payload: Line) =>
  service.ask('submit_manual_order', { payload, timeout: 15 });
export const readAccount = async () => (await service.ask('read_account')).account as Line;
export const readTrades = async () => (await service.ask('read_account')).trades as Line;
export const openOrders = async () => (await readTrades()).openOrders as Line[];
