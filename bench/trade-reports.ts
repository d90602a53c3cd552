/**
 * Time to build reports of 100,000 stored fills, and how long the event loop is blocked. The fills
 * are spread over a year, then all in one day.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createLocalTradeStoreService } from '../app/local_trade_store_service/service';
import { createHttpApplication } from '../app/platform/http-application';
import { listenOnLoopback } from '../app/platform/listening';
import { findPython } from '../app/python-runtime';
import type { BrokerStatusReport } from '../app/shared/broker-records';
import {
  createTradingPerformanceContext,
  registerTradingPerformanceRoutes,
} from '../app/trading-performance';
import { timeRequest } from './shared/time-request';

/**
 * Pipes generated fills as JSON into the Python store script, then serves the report routes over a
 * loopback port and times repeated requests for each report. Each spread of days gets its own
 * temporary folder, store and server, so neither reads the other's fills. The start of the
 * interpreter is timed first, because the save time includes it.
 */
const FILLS = 100_000;
const RUNS = 3;
const python = await findPython();
const symbols = ['AAPL', 'MSFT', 'NVDA', 'TSLA'];

/** Alternating buys and sells during market hours, each with its own order. */
function makeExecutions(days: number) {
  // With 250 days this is 400 fills a day, so fill 401 falls on day index 1 at second 54 (1/400 of
  // six hours). `Date.UTC` carries the surplus seconds into hours, and the days past January into
  // later months.
  const fillsADay = FILLS / days;
  return Array.from({ length: FILLS }, (_, fill) => {
    const day = Math.floor(fill / fillsADay);
    const second = Math.floor(((fill % fillsADay) / fillsADay) * 6 * 3600);
    const isSale = fill % 2 === 1;
    // The shift gives fills 0 and 1 the same symbol and fills 2 and 3 the next one, so each buy is
    // followed by a sale of its own symbol. Sales realize between -18 and 22.
    return {
      execId: `0000e0d5.${fill}.01.01`,
      orderId: fill + 1,
      symbol: symbols[(fill >> 1) % symbols.length],
      action: isSale ? 'SELL' : 'BUY',
      quantity: 100,
      price: 100 + (fill % 97) / 10,
      execTime: new Date(Date.UTC(2025, 0, 2 + day, 15, 0, second)).toISOString(),
      commission: 1,
      realizedPnL: isSale ? (fill % 41) - 18 : null,
    };
  });
}

/**
 * Suits synchronous work only: a function that returns a promise would be timed until it returns,
 * not until the promise settles.
 */
function measure<Result>(work: () => Result): [number, Result] {
  const startedAt = performance.now();
  const result = work();
  return [Math.round(performance.now() - startedAt), result];
}

const [startMs] = measure(() => execFileSync(python, ['-c', 'pass']));
console.log(`the start of the interpreter alone: ${startMs} ms`);

for (const days of [250, 1]) {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-bench-'));
  const store = createLocalTradeStoreService({
    ib: {
      sendIBServiceCommand: () => Promise.reject(new Error('This bench asks no broker.')),
      setError: () => undefined,
    },
    config: { folder, reports: [''], syncStaleMs: 0 },
  });
  const script = ['app/trade_data_store.py', '--root', folder, '--source', 'simulation'];
  // The fills are made and serialized inside the measured function, so this time covers that work
  // and the interpreter's start as well as the save.
  const [saveMs] = measure(() =>
    execFileSync(python, [...script, 'upsert-simulation-json', '--input', '-'], {
      input: JSON.stringify({ executions: makeExecutions(days) }),
    }),
  );
  console.log(`\n${FILLS} fills in ${days} days, saved in ${saveMs} ms`);

  const { application, httpServer } = createHttpApplication();
  const status = {
    success: true,
    activeBroker: 'simulation',
    tradingMode: 'simulation',
    paper: true,
    providers: [],
    timestamp: '',
  } satisfies BrokerStatusReport;
  const brokers = { providerStatus: () => status };
  registerTradingPerformanceRoutes(
    application,
    createTradingPerformanceContext({ brokers, store }),
  );
  // Port 0 lets the system choose a free port, which the report addresses below then use.
  const port = await listenOnLoopback(httpServer, 0);
  for (const report of ['summary', 'monthly', 'summary?date=ALL']) {
    const url = `http://127.0.0.1:${port}/api/trading-performance/${report}`;
    for (let run = 1; run <= RUNS; run += 1) console.log(`${report}:`, await timeRequest(url));
  }
  httpServer.close();
  await rm(folder, { recursive: true });
}
