/**
 * The time of a market order in the simulation, with its real files: in a new account, and in one
 * with 100,000 orders and fills of earlier days.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { performance } from 'node:perf_hooks';

const ORDERS = 15;
const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
Object.assign(process.env, { QELT_DATA_ROOT: folder, BROKER_PROFILE: 'simulation' });
const { getBrokerConfig, SimulationBrokerProvider } = await import('../app/broker');
const { buildManualOrderRequest } = await import('../app/broker/manual-order');
const { createSimulationStores } = await import('../app/broker/providers/simulation/stores');

const config = getBrokerConfig();

/** Returns a function that sends an order and returns its duration. */
async function openAccount(pastFills: number): Promise<() => Promise<number>> {
  const folders = {
    account: path.join(folder, `${pastFills}`),
    trades: path.join(folder, `${pastFills}`, 'trades'),
  };
  const stores = createSimulationStores(folders);
  const open = () => new SimulationBrokerProvider({ stores });
  const { payload } = buildManualOrderRequest(
    { symbol: 'AAPL', side: 'buy', orderType: 'market', quantity: 1, referencePrice: 100 },
    Date.now(),
  );
  await (await open().openAccount(config)).submitOrder(payload);
  const account = (await stores.loadAccount())!;
  const pastTime = new Date(Date.now() - 7 * 86_400_000).toISOString();
  const past = { createdAt: pastTime, updatedAt: pastTime, filledAt: pastTime };
  const [order, fill] = [account.orders[0]!, account.executions[0]!];
  for (let index = 0; index < pastFills; index += 1) {
    account.orders.push({ ...order, ...past, orderId: `SIM-PAST-${index}` });
    account.executions.push({ ...fill, execId: `SIM-PAST-${index}`, execTime: pastTime });
  }
  await stores.saveAccount(account);

  const simulation = await open().openAccount(config);
  // The first ones after a start also send the fills to the trade store, and move the old ones.
  for (let index = 0; index < 3; index += 1) await simulation.submitOrder(payload);
  return async () => {
    const startedAt = performance.now();
    await simulation.submitOrder(payload);
    return performance.now() - startedAt;
  };
}

const [orderInNew, orderInOld] = [await openAccount(0), await openAccount(100_000)];
const times: [number, number][] = [];
// In turn, so that a busy machine slows down both.
for (let index = 0; index < ORDERS; index += 1) {
  times.push([await orderInNew(), await orderInOld()]);
}
const medianOf = (account: 0 | 1) =>
  times.map((pair) => pair[account]).toSorted((first, second) => first - second)[
    Math.floor(ORDERS / 2)
  ]!;
const [fresh, old] = [medianOf(0), medianOf(1)];
console.log(
  `an order in a new account: ${fresh.toFixed(0)} ms\n` +
    `with 100,000 earlier fills: ${old.toFixed(0)} ms (${(old / fresh).toFixed(2)} times; target: 1.5)`,
);
await rm(folder, { recursive: true });
