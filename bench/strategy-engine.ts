/**
 * The page's cost of 50 strategies on 20 symbols: for a price that triggers no evaluation, like
 * most, and for a new bar everywhere, which triggers all 1000.
 */
import path from 'node:path';
import { performance } from 'node:perf_hooks';
import { build } from 'esbuild';
import type { ClientStrategyDocument } from '../app/shared/client-strategies';
import type { MarketBar } from '../app/shared/market-bars';
import type { StrategyContext } from '../app/shared/strategy-context';

/**
 * Bundled like the page. Run from source by tsx, the engine would rename each small function
 * whenever it is created, which takes a tenth of the time.
 */
const built = await build({
  stdin: {
    contents: `
      export { buildStrategyContext } from './context/build-context';
      export { createEvaluationEngine } from './evaluation/engine';
      export { planStrategies } from './plan-strategies';`,
    resolveDir: path.join(import.meta.dirname, '../app/page/strategy-engine'),
  },
  bundle: true,
  format: 'esm',
  write: false,
});
/**
 * The bundle stays in memory and is imported from a data URL. Such a module has no folder from
 * which to resolve relative imports, so the bundle has to contain them all. The cast isn't checked
 * against the bundle: a new export needs a line in `contents` as well as its type here.
 */
const { buildStrategyContext, createEvaluationEngine, planStrategies } = (await import(
  `data:text/javascript;base64,${Buffer.from(built.outputFiles[0]!.contents).toString('base64')}`
)) as typeof import('../app/page/strategy-engine/context/build-context') &
  typeof import('../app/page/strategy-engine/evaluation/engine') &
  typeof import('../app/page/strategy-engine/plan-strategies');

const STRATEGIES = 50;
const SYMBOLS = 20;
const BARS = 960;
/**
 * The minute series is this much longer than the window of `BARS`, so that the window can move on
 * by one bar a step. The last one takes bars 100 to 1059 of 1060.
 */
const STEPS = 100;
const MINUTE_MS = 60_000;

/** Reads bars, loops, keeps state and sometimes signals, like an ordinary strategy. */
const code = `
const settings = { fast: 9, slow: 21 };
function averageBody(bars) {
  let sum = 0;
  for (const bar of bars) sum += Math.abs(bar.close - bar.open);
  return sum / bars.length;
}
module.exports = {
  metadata: { name: 'Cross above a rising average', requiredBarSizes: ['1 min', '5 mins'] },
  evaluate(context, sdk) {
    const bars = context.bars;
    const fast = sdk.ta.ema(bars, settings.fast);
    const slow = sdk.ta.ema(bars, settings.slow);
    const trend = sdk.ta.sma(sdk.bars.forSize(context, '5 mins'), 20);
    const seen = (sdk.state.get('seen') || 0) + 1;
    sdk.state.set('seen', seen);
    const before = sdk.state.get('fast');
    sdk.state.set('fast', fast);
    const debug = { fast, slow, trend, body: averageBody(bars.slice(-30)) };
    if (sdk.price.crossedAbove(before, fast, slow) && context.price > trend) {
      return { matched: true, title: 'Cross', summary: 'Crossed above.', signal: 'long', debug };
    }
    return { matched: false, title: 'Cross', summary: 'No cross.', debug };
  },
};`;

const strategies = Array.from({ length: STRATEGIES }, (_, index): ClientStrategyDocument => ({
  id: `strategy-${index}`,
  name: `Strategy ${index}`,
  status: 'active',
  runScope: 'watchlist',
  // Distinct sources, because each strategy is compiled separately.
  code: `// ${index}${code}`,
}));
const symbols = Array.from({ length: SYMBOLS }, (_, index) => `SYM${index}`);
const start = Date.parse('2026-01-05T14:30:00Z');

/**
 * Prices depend on the index alone, so each run gets the same bars. The open swings by 5 around
 * 100 in waves of about 250 bars, which makes the averages cross, and the high and low enclose
 * both open and close.
 */
function makeBars(count: number, minutes: number): MarketBar[] {
  return Array.from({ length: count }, (_, index) => {
    const open = 100 + 5 * Math.sin(index / 40);
    const close = open + Math.sin(index * 7) / 4;
    return {
      date: new Date(start + index * minutes * MINUTE_MS).toISOString(),
      open,
      high: Math.max(open, close) + 0.1,
      low: Math.min(open, close) - 0.1,
      close,
      volume: 1000 + (index % 50),
    };
  });
}

/** The contexts of all symbols after this many bars and prices. */
function buildContexts(bar: number, price: number): StrategyContext[] {
  // `bar` moves the window and the clock by minutes; `price` changes the last price by a cent and
  // the time by 250 ms, with the same bars. Bar 1 with price 1 is bars 1 to 960 at 100.01, 961
  // minutes and 0.25 seconds after the start.
  return symbols.map((symbol) => {
    const minuteBars = series.minutes.slice(bar, bar + BARS);
    const lastPrice = 100 + price / 100;
    const time = new Date(start + (bar + BARS) * MINUTE_MS + price * 250).toISOString();
    return buildStrategyContext({
      symbol,
      now: time,
      chartBarSize: '1 min',
      signalBars: minuteBars,
      barSeries: { '1 min': minuteBars, '5 mins': series.fives },
      watchItem: { lastPrice, previousClose: 99, lastUpdate: time, status: 'streaming' },
      lastRealtimeUpdate: time,
    })!;
  });
}
/**
 * `buildContexts` reads this constant, so it can't be called above this line. The 5-minute bars
 * stay the same in all steps; a step brings a new minute bar only.
 */
const series = { minutes: makeBars(BARS + STEPS, 1), fives: makeBars(200, 5) };

/** The fastest run shows the actual cost; others include the load of a busy machine. */
function tell(title: string, durations: number[]): void {
  const sorted = durations.toSorted((first, second) => first - second);
  // Rounds down to an existing entry: of 100 durations, 0.5 gives index 49, 0.95 index 94 and 0
  // the fastest. With a single duration, as for compiling, the three figures are equal.
  const at = (share: number) => `${sorted[Math.floor((sorted.length - 1) * share)]!.toFixed(1)} ms`;
  console.log(`${title}: median ${at(0.5)}, fastest ${at(0)}, 95 % within ${at(0.95)}`);
}

/**
 * One engine serves all steps, because it keeps what it compiled and evaluated between calls. A
 * new one for each step would compile again and find everything due.
 */
const evaluate = createEvaluationEngine();
const plans = planStrategies(strategies, { watchlistSymbols: symbols });
const durations = { building: [], compiling: [], due: [], unchanged: [] } as Record<
  string,
  number[]
>;

/**
 * Passes the result through, so that a call can be wrapped where it stands. `run` has to be
 * synchronous, because a promise would be timed only until it is returned, and `name` has to be a
 * key of `durations`, or the push throws.
 */
function measure<Result>(name: string, run: () => Result): Result {
  const startedAt = performance.now();
  const result = run();
  durations[name]!.push(performance.now() - startedAt);
  return result;
}

// Runs at bar 0, so that the loop's first step already brings a new bar. This figure includes
// building the contexts, which later steps time separately.
measure('compiling', () => evaluate({ contexts: buildContexts(0, 0), plans }));
for (let bar = 1; bar <= STEPS; bar += 1) {
  const contexts = measure('building', () => buildContexts(bar, 0));
  const evaluations = measure('due', () => evaluate({ contexts, plans }));
  // Strategies that fail or have no report would make the figures meaningless, so the benchmark
  // stops. The check is outside the timed calls.
  if (!evaluations.every(({ report }) => report?.ok)) throw new Error('A strategy failed.');
  // The same bars with a new price. This has to follow the evaluation of the same bar, since
  // nothing is due only in comparison with it. Building is timed twice a step, so it has 200
  // durations and the two evaluations 100 each.
  const next = measure('building', () => buildContexts(bar, 1));
  measure('unchanged', () => evaluate({ contexts: next, plans }));
}

tell(`${SYMBOLS} contexts built`, durations['building']!);
tell(`${STRATEGIES} strategies compiled and run for the first time`, durations['compiling']!);
tell(`${STRATEGIES * SYMBOLS} evaluations, none due`, durations['unchanged']!);
tell(`${STRATEGIES * SYMBOLS} evaluations, all due`, durations['due']!);
