/**
 * 10,000 prices a second with 200 open orders in the simulation, using its real files. Twice a
 * second, an order fills, the account is saved and a page requests its positions. Measures how long
 * the event loop is blocked and how long the page waits. `--done 20000` starts with that many
 * completed orders.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import type { SimulationOrder } from '../app/broker/providers/simulation/state';

/**
 * The option values arrive as strings and are converted with `Number` where they are used.
 */
const { values } = parseArgs({
  options: {
    seconds: { type: 'string', default: '10' },
    done: { type: 'string', default: '0' },
  },
});
const PRICES_A_SECOND = 10_000;
const OPEN_ORDERS = 200;
const SYMBOLS = 100;
/** Streams deliver prices in batches, several times a second. */
const TURN_MS = 10;

const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
// Has to run before the broker modules load, which is why they are imported dynamically below:
// static imports would be evaluated before this line. The type import above is erased and loads
// nothing.
Object.assign(process.env, { QELT_DATA_ROOT: folder, BROKER_PROFILE: 'simulation' });
const { createBrokerRouter, createProtection, getBrokerConfig, SimulationBrokerProvider } =
  await import('../app/broker');
const { readSimulationFolders } = await import('../app/broker/providers/simulation/config');
const { createDefaultState } = await import('../app/broker/providers/simulation/state');
const { createSimulationStores } = await import('../app/broker/providers/simulation/stores');

const time = new Date().toISOString();
const symbolOf = (index: number): string => `SYM${index % SYMBOLS}`;

/** Buy orders at 50, each a cent below the previous one. */
function createOrder(index: number, status: SimulationOrder['status']): SimulationOrder {
  // The limit falls by a cent after each round of symbols: orders 0 to 99 are at 50 and orders 100
  // to 199 at 49.99, so each symbol has one open order at either price.
  return {
    orderId: `SIM-${index}`,
    clientOrderId: `MANUAL-${index}`,
    orderRef: `MANUAL-${index}`,
    symbol: symbolOf(index),
    side: 'buy',
    orderType: 'limit',
    quantity: 1,
    limitPrice: 50 - Math.floor(index / SYMBOLS) / 100,
    stopPrice: null,
    status,
    filled: 0,
    avgFillPrice: null,
    parentId: null,
    role: 'parent',
    tif: 'DAY',
    outsideRth: false,
    orderClass: null,
    ocaGroupId: null,
    triggered: false,
    createdAt: time,
    updatedAt: time,
    filledAt: null,
  };
}

const stores = createSimulationStores(readSimulationFolders());
const state = createDefaultState({ settings: getBrokerConfig().simulation, time }, 'created');
for (let index = 0; index < Number(values.done); index += 1) {
  state.orders.push(createOrder(index, 'Cancelled'));
}
for (let index = 0; index < OPEN_ORDERS; index += 1) {
  state.orders.push(createOrder(index, 'Submitted'));
}
// The provider below is given no stores of its own, so the prepared account has to be on disk, in
// the folders that the environment names, before it is created.
await stores.saveAccount(state);

let saves = 0;
const simulation = new SimulationBrokerProvider({ onStateChanged: () => (saves += 1) });
const router = createBrokerRouter({ providers: { simulation }, protection: createProtection() });
// A first read before the clock starts, so that whatever it has to set up isn't part of the
// measurement.
await router.readAccount();

let prices = 0;
function tell(symbol: string, price: number): void {
  // Counts every price sent, including those that fill an order. The count also picks the next
  // symbol, so prices go round the symbols in turn.
  prices += 1;
  router.onMarketPrice({
    symbol,
    price,
    timestamp: new Date().toISOString(),
    previousClose: 99,
    provider: 'simulation',
    providerLabel: 'Simulation',
    dataMode: 'simulation',
    dataDelay: 0,
    source: 'tick',
  });
}

const waits: number[] = [];
const delay = monitorEventLoopDelay({ resolution: 1 });
const start = performance.now();
const usage = process.cpuUsage();
const endMs = Number(values.seconds) * 1000;
let turns = 0;
delay.enable();
for (let passedMs = 0; passedMs < endMs; passedMs = performance.now() - start) {
  // Catches up with the schedule rather than sending a fixed batch. After 10 ms, 100 prices are
  // due; if a turn comes 50 ms late, the missing 500 follow in one go. `passedMs` stays fixed
  // during the loop, so it ends.
  while (prices < (passedMs / 1000) * PRICES_A_SECOND) {
    // Between 99 and 101, far above the buy limits of about 50, so these prices leave the orders
    // open.
    tell(symbolOf(prices), 100 + Math.sin(prices));
  }
  if (passedMs > turns * 500) {
    // Lies between the two limits of a symbol: it reaches the order at 50 and not the one at
    // 49.99, so one order fills. The default 10 seconds give 20 such turns. After 100 turns, or 50
    // seconds, the symbols come round again and no order at 50 is left.
    tell(symbolOf(turns), 49.995);
    turns += 1;
    const askedAt = performance.now();
    // Not awaited, so prices keep coming while the page waits, and the wait includes the time that
    // they hold the event loop.
    void router.readAccount().then(() => waits.push(performance.now() - askedAt));
  }
  await wait(TURN_MS);
}
delay.disable();
const { user, system } = process.cpuUsage(usage);
const { trades } = await router.readAccount();
const { executions } = trades as { executions: unknown[] };
const ms = (nanoseconds: number): string => `${(nanoseconds / 1e6).toFixed(1)} ms`;
// `cpuUsage` counts microseconds and `endMs` milliseconds, so dividing by 10 gives a percentage:
// 2,000,000 µs over 10,000 ms is 20 %. It can exceed 100 when several threads work.
console.log(
  `${prices} prices in ${endMs / 1000} s: ${executions.length} orders filled, ${saves} saves\n` +
    `event loop held: ${ms(delay.percentile(50))} half of the time, ` +
    `${ms(delay.percentile(99))} at most in 99 of 100 cases, ${ms(delay.max)} at most\n` +
    `processor of the server: ${((user + system) / 10 / endMs).toFixed(0)} %\n` +
    `a page waited ${Math.max(...waits).toFixed(0)} ms at most for its positions`,
);
await rm(folder, { recursive: true });
