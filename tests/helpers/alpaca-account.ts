/** An account at the Alpaca stand-in, with a clock that the test controls. */
import { startAlpacaStandIn } from '../../stand-ins/alpaca';
import { getBrokerConfig } from '../../app/broker/config';
import { buildManualOrderRequest } from '../../app/broker/manual-order';
import { readWhole } from '../../app/broker/open-account';
import { AlpacaBrokerProvider } from '../../app/broker/providers/alpaca/provider';
import type { OrderId } from '../../app/shared/broker-records';

/** A Wednesday at 13:30 in New York. */
export const wednesday = Date.parse('2026-12-16T18:30:00Z');
let references = 0;

export function makeOrder(terms: object) {
  const orderRef = `test-${++references}`;
  return buildManualOrderRequest({ symbol: 'AAPL', quantity: 10, orderRef, ...terms }, wednesday);
}

export async function makeAccount(options: Parameters<typeof startAlpacaStandIn>[0] = {}) {
  const clock = { now: wednesday };
  const now = () => clock.now;
  const alpaca = await startAlpacaStandIn({ now, ...options });
  let stopped = false;
  /** The stand-in confirms an order at its next market check. */
  const wait = async (timeoutMs: number) => {
    // Without a stand-in, what still follows an order would ask it without end.
    if (stopped) await new Promise(() => {});
    account.beforeConfirmation();
    clock.now += timeoutMs;
    alpaca.look();
  };
  const open = () => new AlpacaBrokerProvider({ timeoutMs: 5_000, now, wait });
  const configure = (env = {}) => getBrokerConfig({ ...alpaca.environment, ...env });
  const account = {
    clock,
    alpaca,
    provider: open(),
    /** Set by a test. */
    beforeConfirmation: () => {},
    configure,
    /** Simulates a restart of the app. */
    reopen: () => void (account.provider = open()),
    quoteOf: (symbol: string) => alpaca.market.quote(alpaca.market.find(symbol)!, clock.now),
    /** The market fills up to this many shares of each order, at once. */
    fill: (shares: number) => {
      alpaca.setLiquidity(shares);
      alpaca.look();
      alpaca.setLiquidity(0);
    },
    openAccount: (env = {}) => account.provider.openAccount(configure(env)),
    submit: async (terms: object, env = {}) =>
      (await account.openAccount(env)).submitOrder(makeOrder(terms).payload),
    modify: async (orderId: OrderId, change: object) =>
      (await account.openAccount()).modifyOrder(orderId, change),
    cancel: async (orderId: OrderId) => (await account.openAccount()).cancelOrder(orderId),
    read: async () => readWhole(await account.openAccount()),
    trades: async () => (await account.read()).trades,
    positions: () => account.read(),
    stop: () => {
      stopped = true;
      return alpaca.stop();
    },
  };
  // The account's number is asked for once.
  await account.openAccount();
  return account;
}

export type TestAccount = Awaited<ReturnType<typeof makeAccount>>;
