/**
 * A year's backtest, the time from a closed bar to its signal, and 20 deployed strategies for an
 * hour. The clock skips idle time between ticks.
 */
import { EventEmitter, once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { InternalLiveBarSubscription } from '../app/market_data';
import type { AccountReading } from '../app/shared/python-strategy-feeds';
import type { HistoricalBarsPayload } from '../app/shared/historical-bars';

const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-bench-'));
process.env['QELT_DATA_ROOT'] = folder;
// The folders are fixed when these modules load.
const lab = await import('../app/python_strategy_lab');
const { backtestPostedCode } = await import('../app/python_strategy_lab/backtest');
const { readRuntimeState } = await import('../app/python_strategy_lab/storage/runtime-state');
const { closeNow, listenOnLoopback } = await import('../app/platform/listening');

const MINUTE_MS = 60_000;
const OPEN = Date.parse('2026-03-05T15:00:00Z');
/**
 * 252 trading days of 390 minutes, which is 98,280 bars.
 */
const YEAR_BARS = 252 * 390;

/**
 * Minutes count from `OPEN` and may be negative: minute 0 is the bar of 15:00 UTC and minute -1
 * that of 14:59. The same minute gives the same bar, so dates can be compared later.
 */
function barAt(minute: number) {
  const close = 100 + Math.sin(minute / 20);
  const date = new Date(OPEN + minute * MINUTE_MS).toISOString();
  return { date, open: close, high: close + 0.1, low: close - 0.1, close, volume: 1000 };
}
/**
 * Ends just before `OPEN`: `history(3)` is minutes -3, -2 and -1, so the live bar of minute 0
 * follows without a gap. The minutes are consecutive, with no nights or weekends between them.
 */
const history = (count: number) =>
  Array.from({ length: count }, (_, index) => barAt(index - count));

async function measureBacktest(): Promise<void> {
  // Serialized before the clock starts. The server gives this body to any request, and the
  // backtest finds it through `PORT`, which is set anew for each measurement.
  const body = JSON.stringify({ data: history(YEAR_BARS) });
  const server = createServer((_request, reply) => reply.end(body));
  process.env['PORT'] = String(await listenOnLoopback(server, 0));
  // Holds a position, and reports its peak memory through the last bar's trade.
  const code = `
import resource, sys
def evaluate(bars, position, params):
    if bars[-1]["date"] == "${barAt(-1).date}":
        peak = resource.getrusage(0).ru_maxrss / (1e6 if sys.platform == "darwin" else 1e3)
        return {"action": "exit", "reason": f"{peak:.0f}"}
    return {"action": "enter_long"} if len(bars) == 1 else None`;
  const startedAt = performance.now();
  const { trades } = await backtestPostedCode({ code });
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  // The position opens at the first bar and closes at the last, so the first trade is the one
  // whose exit reason holds the memory figure in MB.
  const peakMb = (trades as { reason: string }[])[0]?.reason;
  console.log(`A year of 1-minute bars: ${seconds} s, at most ${peakMb} MB (targets 5 s, 300 MB)`);
  await closeNow(server);
}

/** Reads all its bars on each call, as beginners and agents write it. */
const naiveCode = `
def evaluate(bars, position, params):
    closes = [bar["close"] for bar in bars]
    is_above = closes[-1] > sum(closes[-50:]) / 50
    if position["side"] == "flat":
        return {"action": "enter_long"} if is_above else None
    return None if is_above else {"action": "exit"}`;

/**
 * The rule copies all closes at each bar, so its work grows with the square of the bars: about 300
 * million closes for 24,570 bars, and 16 times as many for the year's 98,280.
 */
async function measureNaiveBacktest(name: string, barCount: number): Promise<void> {
  const body = JSON.stringify({ data: history(barCount) });
  const server = createServer((_request, reply) => reply.end(body));
  process.env['PORT'] = String(await listenOnLoopback(server, 0));
  const startedAt = performance.now();
  await backtestPostedCode({ code: naiveCode });
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  console.log(`${name} of 1-minute bars, a rule that reads all bars: ${seconds} s (limit 300 s)`);
  await closeNow(server);
}

let now = OPEN;
const readClock = () => now;
// From here on, `Date.now()` and `new Date()` give the simulated `now`, while `new Date(value)`
// works as usual. `performance.now()` isn't replaced, so durations stay real. Python processes
// don't see this clock.
globalThis.Date = new Proxy(Date, {
  construct: (target, values) => Reflect.construct(target, values.length ? values : [now]) as Date,
  get: (target, name): unknown => (name === 'now' ? readClock : Reflect.get(target, name)),
});

const trades: AccountReading['trades'] = {
  broker: 'simulation',
  openOrders: [],
  completedOrders: [],
  executions: [],
};

/**
 * Each call gets its own emitter, feed and runner. The count is part of the ids (`s1-0`, `s5-0`,
 * `s20-0`), because the measurements share one storage folder and would otherwise overwrite each
 * other's strategies.
 */
function deploy(count: number, code: string) {
  // Without a limit, since Node warns from the eleventh listener for an event and 20 strategies
  // may listen for bars.
  const events = new EventEmitter().setMaxListeners(0);
  const barFeed = new lab.StrategyBarFeed({
    marketDataRouter: {
      getHistoricalBars: async () =>
        ({ success: true, data: history(5000) }) as HistoricalBarsPayload,
    },
    streamManager: {
      // Ignores which symbol is asked for, so one emitted bar reaches all subscribers at once.
      // Unsubscribing does nothing; the listeners go with the emitter.
      subscribeInternalLiveBars(_request, onBar) {
        events.on('bar', onBar);
        return { isActive: () => true, unsubscribe() {} } as InternalLiveBarSubscription;
      },
    },
  });
  const ids = Array.from({ length: count }, (_, index) => `s${count}-${index}`);
  for (const id of ids) {
    lab.savePythonStrategy({ id, symbol: id, code });
    lab.setDeployment(id, { sessionStart: '04:00' });
  }
  const runner = lab.createPythonStrategyRunner({
    barFeed,
    getBars: (request) => barFeed.getBars(request),
    getAccount: async () => ({ accountId: null, positions: [], trades }),
    onSignal: () => events.emit('signal'),
  });
  // Moves the clock to the end of the bar before sending it: minute 0 is sent at 15:01 with the
  // date 15:00. Listeners run during `emit`, so in the other order they would see a bar that ends
  // in the future.
  function closeBar(minute: number): void {
    now = OPEN + (minute + 1) * MINUTE_MS;
    events.emit('bar', { bar: barAt(minute), isFinal: true });
  }
  return { ids, runner, events, closeBar };
}

/** All strategies get their bar at the same moment, as at the end of a minute. */
async function measureSignals(count: number): Promise<void> {
  now = OPEN;
  // Signals at the bar of minute 0 alone. The history ends a minute earlier, so the first round
  // brings no signal.
  const code = `def evaluate(bars, *_): return bars[-1]["date"] == "${barAt(0).date}" and {"action": "enter_long"}`;
  const { ids, runner, events, closeBar } = deploy(count, code);
  runner.start();
  // A first round before the clock starts, so that its work on the history isn't counted as delay.
  await runner.tick();
  const startedAt = performance.now();
  closeBar(0);
  for (let left = count; left > 0; left -= 1) await once(events, 'signal');
  const delayMs = Math.round(performance.now() - startedAt);
  console.log(`Closed bar to signal, the last of ${count}: ${delayMs} ms (target ${500 * count})`);
  runner.stop();
  // The strategies stay in the shared folder, so their deployments are removed before the next
  // measurement sets up its own.
  ids.forEach(lab.clearDeployment);
}

/**
 * Calls `tick` itself and doesn't start the runner, so a round begins as soon as the last one
 * ends, and the simulated hour takes only as long as its work.
 */
async function measureHour(): Promise<void> {
  now = OPEN;
  const { ids, runner, closeBar } = deploy(20, 'def evaluate(*_): pass');
  await runner.tick();
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  let lostBars = 0;
  let longestRoundMs = 0;
  for (let minute = 0; minute < 60; minute += 1) {
    const startedAt = performance.now();
    closeBar(minute);
    await runner.tick();
    longestRoundMs = Math.max(longestRoundMs, performance.now() - startedAt);
    // Compares each strategy's stored state with the bar just closed. The sum runs over the hour,
    // so a strategy that stays behind for three rounds counts three times.
    lostBars += ids.filter((id) => readRuntimeState(id).lastBarDate !== barAt(minute).date).length;
    // Reports after minutes 10, 20 and so on to 60. The figures cover the time since the start,
    // not the last ten minutes.
    if (minute % 10 !== 9) continue;
    console.log(
      `20 strategies, minute ${minute + 1}: ${lostBars} bars lost,`,
      `longest round ${(longestRoundMs / 1000).toFixed(1)} s (30 s are free),`,
      `event loop delay p99 ${(delay.percentile(99) / 1e6).toFixed(1)} ms (target 20),`,
      `${Math.round(process.memoryUsage.rss() / 1e6)} MB`,
    );
  }
}

try {
  await measureBacktest();
  await measureNaiveBacktest('Three months', YEAR_BARS / 4);
  await measureNaiveBacktest('A year', YEAR_BARS);
  await measureSignals(1);
  await measureSignals(5);
  await measureHour();
} finally {
  rmSync(folder, { recursive: true });
}
