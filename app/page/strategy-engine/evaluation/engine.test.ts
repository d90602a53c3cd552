import { describe, expect, it, vi } from 'vitest';
import type { BrokerPosition } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContext } from '../../../shared/strategy-context';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeContext } from '../fixtures/make-context';
import { createEvaluationEngine } from './engine';

const evaluates = (body: string) => `exports.evaluate = function (context, sdk) { ${body} };`;

/** Counts its runs in its state, and returns the count as its summary. */
const counts = evaluates(`
  sdk.state.set('runs', (sdk.state.get('runs') || 0) + 1);
  return { matched: true, summary: 'Run ' + sdk.state.get('runs') };`);

function makeStrategy(changes: Partial<ClientStrategyDocument> = {}): ClientStrategyDocument {
  return { id: 'one', name: 'One', status: 'active', symbols: ['AAPL'], code: counts, ...changes };
}

/** Creates an engine for these strategies. The returned function evaluates them on contexts. */
function start(strategies: ClientStrategyDocument[], now?: () => number) {
  const evaluate = createEvaluationEngine(now);
  return (...contexts: StrategyContext[]) => evaluate({ contexts, strategies, scope: {} });
}

const summaryOf = ({ report }: ClientStrategyEvaluation) => report?.result.summary;

describe('the evaluation engine', () => {
  it('evaluates a strategy once per bar, however often prices change', () => {
    const evaluate = start([makeStrategy()]);
    const [first] = evaluate(makeContext(50));
    const quote = makeContext(50, { watchItem: { lastPrice: 123 } });
    const [second] = evaluate(quote);
    expect(second).toMatchObject({
      report: first!.report,
      lastEvaluatedAt: first!.lastEvaluatedAt,
    });
    expect(second!.context).toBe(quote);
    expect(summaryOf(evaluate(makeContext(51))[0]!)).toBe('Run 2');
  });

  it('does not evaluate a bar again when its symbol is selected again', () => {
    const evaluate = start([makeStrategy({ symbols: ['AAPL', 'MSFT'] })]);
    evaluate(makeContext(50));
    evaluate(makeContext(50, { symbol: 'MSFT' }));
    expect(summaryOf(evaluate(makeContext(50))[0]!)).toBe('Run 1');
  });

  it('keeps a separate state for each symbol, version, code and set of parameters', () => {
    const evaluate = createEvaluationEngine();
    const run = (bars: number, changes: Partial<ClientStrategyDocument>, symbol = 'AAPL') =>
      summaryOf(
        evaluate({
          contexts: [makeContext(bars, { symbol })],
          strategies: [makeStrategy({ symbols: [symbol], ...changes })],
          scope: {},
        })[0]!,
      );
    expect(run(50, {})).toBe('Run 1');
    expect(run(51, { name: 'Renamed' })).toBe('Run 2');
    expect(run(52, {}, 'MSFT')).toBe('Run 1');
    expect(run(52, { version: 2 })).toBe('Run 1');
    expect(run(52, { code: `${counts} ` })).toBe('Run 1');
    const definition = { parameters: [{ key: 'length', value: 9 }] };
    expect(run(52, { definition })).toBe('Run 1');
    expect(run(52, {})).toBe('Run 3');
  });

  it('keeps the variables of a strategy’s code for a day, whatever symbol is selected', () => {
    const code = `let hasBought = false; ${evaluates(`
      const before = hasBought;
      hasBought = true;
      return { summary: before ? 'Has bought.' : 'Buys.' };`)}`;
    const evaluate = createEvaluationEngine();
    const run = (bars: number, selectedSymbol: string, now = '2026-01-05T15:00:00Z') =>
      summaryOf(
        evaluate({
          contexts: [makeContext(bars, { now })],
          // A new object each time, as when loaded from storage.
          strategies: [makeStrategy({ code })],
          scope: { selectedSymbol },
        })[0]!,
      );
    expect(run(50, 'AAPL')).toBe('Buys.');
    expect(run(51, 'MSFT')).toBe('Has bought.');
    expect(run(52, 'AAPL', '2026-01-06T15:00:00Z')).toBe('Buys.');
  });

  it('passes parameters in the context and in the metadata of the code', () => {
    const code = `
      const metadata = { parameters: [{ key: 'length', value: 5 }] };
      module.exports = {
        metadata,
        evaluate(context) {
          return { summary: [context.params.length, metadata.parameters[0].value, this.metadata === metadata].join() };
        },
      };`;
    const definition = { parameters: [{ key: 'length', value: 9 }] };
    const run = (changes: object) =>
      summaryOf(start([makeStrategy({ code, ...changes })])(makeContext())[0]!);
    expect(run({ definition })).toBe('9,9,true');
    expect(run({})).toBe('5,5,true');
  });

  it('evaluates active strategies on the symbols of their scope', () => {
    const contexts = ['AAPL', 'MSFT'].map((symbol) => makeContext(50, { symbol }));
    const strategies = [
      makeStrategy({ id: 'own' }),
      makeStrategy({ id: 'selected', symbols: [] }),
      makeStrategy({ id: 'listed', runScope: 'watchlist' }),
      makeStrategy({ id: 'paused', status: 'paused' }),
    ];
    const scope = { selectedSymbol: 'msft', watchlistSymbols: ['AAPL', 'MSFT'] };
    const evaluations = createEvaluationEngine()({ contexts, strategies, scope });
    expect(evaluations.map(({ strategy, context }) => `${strategy.id} ${context.symbol}`)).toEqual([
      'own AAPL',
      'listed AAPL',
      'selected MSFT',
      'listed MSFT',
    ]);
    expect(createEvaluationEngine()({ contexts: [], strategies, scope })).toEqual([]);
  });

  it('resets intraday strategies on a new day', () => {
    const strategies = [makeStrategy(), makeStrategy({ id: 'swing', horizon: 'swing' })];
    const evaluate = start(strategies);
    evaluate(makeContext(50));
    // After midnight in New York, on the last bar of the previous evening.
    const [night, swing] = evaluate(makeContext(50, { now: '2026-01-06T05:00:01Z' }));
    expect(night).toMatchObject({ report: null, lastEvaluatedAt: null, consoleEvents: [] });
    expect(summaryOf(swing!)).toBe('Run 1');
    const morning = evaluate(makeContext(51, { now: '2026-01-06T09:00:00Z' }));
    expect(morning.map(summaryOf)).toEqual(['Run 1', 'Run 2']);
  });

  it('runs alerts each minute, whatever bars they ask for', () => {
    const definition = { trigger: { evaluationTime: '1 day' } };
    const barSeries = { '1 day': [makeContext(1).latestBar!] };
    const run = (runsEachMinute: boolean) => {
      const evaluate = createEvaluationEngine(undefined, { runsEachMinute });
      const strategies = [makeStrategy({ definition })];
      return [50, 51, 52].map((bars) =>
        summaryOf(
          evaluate({ contexts: [makeContext(bars, { barSeries })], strategies, scope: {} })[0]!,
        ),
      );
    };
    expect(run(false)).toEqual(['Run 1', 'Run 1', 'Run 1']);
    expect(run(true)).toEqual(['Run 1', 'Run 2', 'Run 3']);
  });

  it('moves triggers of the last hour with an early close', () => {
    const triggers = ['9:30', '14:00', '15:00:10', '15:55', '16:00'].map((at) => ({ key: at, at }));
    const code = `exports.metadata = { schedule: ${JSON.stringify({ triggers })} };
      exports.evaluate = (context, sdk) => ({ summary: sdk.schedule.currentTrigger().key });`;
    const runAt = (symbol: string, date: string, times: string[]) =>
      times.map((time) => {
        const now = `${date}T${time}-05:00`;
        const [run] = start([makeStrategy({ code, symbols: [symbol] })])(
          makeContext(50, { symbol, now }),
        );
        return run?.report?.result.summary;
      });
    const times = ['09:30:00', '12:00:10', '12:55:00', '13:00:00', '14:00:00', '15:55:00'];
    const moved = ['9:30', '15:00:10', '15:55', '16:00', '14:00', undefined];
    const kept = ['9:30', undefined, undefined, undefined, '14:00', '15:55'];
    expect(runAt('AAPL', '2026-11-27', times)).toEqual(moved);
    expect(runAt('AAPL', '2026-11-25', times)).toEqual(kept);
    expect(runAt('BTC-USD', '2026-11-27', times)).toEqual(kept);
  });

  it('evaluates once in the window of a trigger, and keeps the evaluation key afterwards', () => {
    const code = `${counts} exports.metadata = { schedule: { triggers: [{ key: 'open', at: '9:30' }] } };`;
    const evaluate = start([makeStrategy({ code })]);
    const at = (now: string) => evaluate(makeContext(50, { now }))[0]!;
    expect(at('2026-01-05T14:29:59Z').report).toBeNull();
    const matched = at('2026-01-05T14:30:10Z');
    expect(matched).toMatchObject({ evaluationKey: 'scheduled|2026-01-05|open' });
    for (const time of ['2026-01-05T14:30:20Z', '2026-01-05T14:31:00Z']) {
      expect(at(time)).toMatchObject({
        report: matched.report,
        evaluationKey: 'scheduled|2026-01-05|open',
      });
    }
  });
});

describe('a strategy with missing bars', () => {
  const reads = (barSize: string) =>
    `exports.metadata = { requiredBarSizes: ['${barSize}'] }; ${counts}`;

  it('waits while other strategies on the symbol run', () => {
    const evaluate = start([
      makeStrategy(),
      makeStrategy({ id: 'hours', code: reads('1 hour') }),
      makeStrategy({ id: 'spy', contextSymbols: ['SPY'] }),
    ]);
    const missingBars = { '1 hour': 'The hours were refused.' };
    const spy = { signalBars: [], missingBars: { '1 min': 'SPY is loading.' } };
    const waiting = (count: number) =>
      makeContext(count, { missingBars, contextSymbols: { SPY: spy } });
    evaluate(waiting(50));
    const [other, ...waits] = evaluate(waiting(51));
    expect(summaryOf(other!)).toBe('Run 2');
    expect(waits).toMatchObject([
      {
        report: null,
        waitsFor: 'The hours were refused.',
        consoleEvents: [{ level: 'warn', label: 'WAIT', message: 'The hours were refused.' }],
      },
      { report: null, waitsFor: 'SPY is loading.' },
    ]);

    const barSeries = { '1 hour': [] };
    const runs = evaluate(makeContext(52, { barSeries, contextSymbols: { SPY: {} } }));
    expect(runs.map(summaryOf)).toEqual(['Run 3', 'Run 1', 'Run 1']);
    expect(runs.map(({ waitsFor }) => waitsFor)).toEqual([null, null, null]);
  });

  it('waits for bars that are still loading', () => {
    const [run] = start([makeStrategy({ code: reads('5 mins') })])(makeContext());
    expect(run!.waitsFor).toBe('The price history of AAPL (5 mins) is loading.');
  });
});

describe('a strategy with missing bars at its trigger time', () => {
  const triggers = `[{ key: 'buy', at: '10:00' }, { key: 'sell', at: '15:55' }]`;
  const code = evaluates(`
    return sdk.schedule.once() ? { matched: true, summary: context.schedule.currentTriggerKey } : null;`);
  const atSetTimes = makeStrategy({
    code: `${code} exports.metadata = { schedule: { triggers: ${triggers} } };`,
  });
  const missingBars = { '1 min': 'Refused.' };
  /**
   * Returns the outcome at these times in New York. Suffixes: `?` the bars are missing, `~` the
   * price is old, `-` there is no position, `!` the account can't be read, `*` it is loading. A
   * time with `+` is of the next day.
   */
  const play = (symbol: string, times: string[], definition = {}) => {
    const evaluate = start([{ ...atSetTimes, definition, symbols: [symbol] }]);
    return times.map((moment) => {
      const time = moment.replace('+', '');
      const now = `2026-01-0${time === moment ? 5 : 6}T${time.slice(0, 8)}-05:00`;
      const lastUpdate = time.endsWith('~') ? '2026-01-05T15:50:00-05:00' : now;
      const watchItem = { lastPrice: 100, lastUpdate, status: 'streaming' };
      const accountStatus = ({ '!': 'failed', '*': 'loading' } as const)[time.slice(8)] ?? 'loaded';
      const position = time.endsWith('-') ? 0 : 10;
      const context = makeContext(50, {
        symbol,
        now,
        watchItem,
        accountStatus,
        position: accountStatus === 'loaded' ? ({ position } as BrokerPosition) : null,
        ...(time.endsWith('?') && { missingBars }),
      });
      const [{ report, lateRun }] = evaluate(context) as [ClientStrategyEvaluation];
      const late =
        lateRun && `${lateRun.isMissed ? 'missed' : 'late'} ${lateRun.at} ${lateRun.missing}`;
      return [report?.result.summary, report?.isLate, late].filter(Boolean).join();
    });
  };

  it.each([
    [
      'runs late, once',
      'AAPL',
      ['15:55:05?', '15:57:00?', '15:58:00', '15:58:05', '15:59:00'],
      ['', 'late 15:55 prices', 'sell,true', 'sell,true', 'sell,true'],
    ],
    [
      'runs late after the computer slept',
      'AAPL',
      ['15:54:50', '15:55:50', '15:56:00'],
      ['', 'sell,true', 'sell,true'],
    ],
    [
      'is missed if the computer slept until the close',
      'AAPL',
      ['15:54:50', '16:05:00'],
      ['', 'missed 15:55 computer'],
    ],
    [
      'runs late for each trigger',
      'AAPL',
      ['10:00:05?', '15:55:05?', '15:56:00', '15:56:05'],
      ['', 'late 10:00 prices', 'buy,true', 'sell,true'],
    ],
    [
      'waits for a current price',
      'AAPL',
      ['15:55:05?', '15:57:00~', '15:57:05'],
      ['', 'late 15:55 prices', 'sell,true'],
    ],
    [
      'does not run late without a position',
      'AAPL',
      ['15:55:05?', '15:57:00-', '15:57:05-'],
      ['', '', ''],
    ],
    [
      'runs in its window if the bars arrive in time',
      'AAPL',
      ['15:55:05?', '15:55:20', '15:57:00'],
      ['', 'sell', 'sell'],
    ],
    [
      'does not run again after a second wait',
      'AAPL',
      ['15:55:05', '15:55:10?', '15:57:00'],
      ['sell', 'sell', 'sell'],
    ],
    [
      'is missed after the close',
      'AAPL',
      ['15:55:05?', '16:00:00', '16:30:00'],
      ['', 'missed 15:55 prices', 'missed 15:55 prices'],
    ],
    [
      'runs late, once, if the account can’t be read in time',
      'AAPL',
      ['15:55:05!', '15:56:00!', '15:57:00', '15:57:05!', '15:58:00'],
      ['', 'late 15:55 account', 'sell,true', 'sell,true', 'sell,true'],
    ],
    [
      'runs late, once, if the account loads after its window',
      'AAPL',
      ['15:55:05*', '15:56:00*', '15:57:00', '15:58:00'],
      ['', 'late 15:55 account', 'sell,true', 'sell,true'],
    ],
    [
      'does not run late if the account turns out to have no position',
      'AAPL',
      ['10:00:05!', '10:01:00!', '10:02:00-', '10:03:00'],
      ['', 'late 10:00 account', '', ''],
    ],
    [
      'is missed if the account can’t be read until the close',
      'AAPL',
      ['15:55:05*', '15:59:00!', '16:00:00', '16:01:00'],
      ['', 'late 15:55 account', 'missed 15:55 account', 'missed 15:55 account'],
    ],
    ['runs at any time for a crypto pair', 'BTC-USD', ['15:55:05?', '16:30:00'], ['', 'sell,true']],
    [
      'does not run if the engine started after its window',
      'AAPL',
      ['15:55:31?', '15:56:00'],
      ['', ''],
    ],
  ])('%s', (_, symbol, times, expected) => {
    expect(play(symbol, times)).toEqual(expected);
  });

  it.each([
    ['is missed', ['15:54:50', '+09:31:00'], ['', 'missed 15:55 computer']],
    ['is no loss without a position', ['15:54:50-', '+09:31:00-'], ['', '']],
    ['isn’t missed if it ran', ['15:55:05', '+09:31:00'], ['sell', '']],
    ['of the next day runs late', ['15:55:05', '+10:05:00'], ['sell', 'buy,true']],
  ])('that passes in a sleep into the next day %s', (_, times, expected) => {
    expect(play('AAPL', times)).toEqual(expected);
  });

  it('runs late without a position if it only alerts', () => {
    const times = ['15:55:05?', '15:57:00-'];
    expect(play('AAPL', times, { executionMode: 'alert' })).toEqual(['', 'sell,true']);
  });
});

describe('a faulty strategy', () => {
  const healthy = makeStrategy({
    id: 'healthy',
    code: evaluates(`
      const { bars, indicators, barSeries } = context;
      return { summary: [bars.length, bars[0].close, bars.at(-1).date, barSeries['1 min'].length,
        indicators.ema9, context.symbols.AAPL.bars.length, typeof sdk.ta.sma].join() };`),
  });
  const undisturbed = summaryOf(start([healthy])(makeContext())[0]!);

  it.each([
    ['throws', `throw new Error('Broken.')`, 'Broken.'],
    ['throws null', 'throw null', 'Unknown strategy engine error'],
    [
      'recurses endlessly',
      '(function again() { again(); })()',
      // On a busy machine the time limit may come first.
      /Maximum call stack size exceeded|ran for more than 250 ms/,
    ],
    [
      'loops endlessly',
      'while (true) {}',
      'Strategy code ran for more than 250 ms and was stopped.',
    ],
    [
      'loops endlessly and catches the timeout',
      'for (;;) try { for (;;); } catch {} finally { continue; }',
      'Strategy code ran for more than 250 ms and was stopped.',
    ],
    [
      'times out in callbacks and catches it',
      'try { Array.from({ length: 1e9 }, () => 1); } catch {} return { matched: true }',
      'Strategy code ran for more than 250 ms and was stopped.',
    ],
    ['modifies a bar', 'context.bars[0].close = 0', /read only/],
    ['modifies an indicator', 'context.indicators.ema9 = 0', /read only/],
    ['modifies the SDK', 'sdk.ta.sma = () => 0', /read only/],
  ])('fails alone when it %s', (_, body, error) => {
    const broken = makeStrategy({ id: 'broken', code: evaluates(body) });
    const [failed, other] = start([broken, healthy])(makeContext());
    expect(failed!.report).toMatchObject({
      ok: false,
      nextState: {},
      result: { matched: false, actions: [], summary: 'Strategy evaluation failed.' },
    });
    expect(failed!.report!.error).toMatch(error);
    expect(summaryOf(other!)).toBe(undisturbed);
  });

  it.each([
    [
      'sorts and truncates its bar lists',
      'context.bars.reverse(); context.barSeries["1 min"].length = 0;',
    ],
    ['deletes the fields of its context', 'for (const key in context) delete context[key];'],
  ])('does not affect others when it %s', (_, body) => {
    const rude = makeStrategy({ id: 'rude', code: evaluates(body) });
    const [, other] = start([rude, healthy])(makeContext());
    expect(summaryOf(other!)).toBe(undisturbed);
  });

  it.each([
    '5',
    '"buy"',
    '[1, 2]',
    'Promise.reject(new Error("later"))',
    '{ matched: 0, title: {}, summary: 7, signal: "up", actions: 5, stateUpdates: [], entry: "x" }',
    '{ actions: [null, 3, "buy"], stop: NaN, target: {} }',
  ])('does not match when it returns %s', (returned) => {
    const [{ report }] = start([makeStrategy({ code: evaluates(`return ${returned};`) })])(
      makeContext(),
    ) as [ClientStrategyEvaluation];
    expect(report).toMatchObject({
      ok: true,
      nextState: {},
      result: {
        matched: false,
        title: 'Untitled Strategy',
        summary: expect.any(String) as string,
        signal: null,
        actions: [],
        stateUpdates: {},
      },
    });
    const { entry = null, stop = null, target = null } = report!.result;
    expect([entry, stop, target]).toEqual([null, null, null]);
  });

  it('keeps its previous state after an error, even nested values', () => {
    const code = evaluates(`
      if (context.bars.length === 51) { sdk.state.list.push(2); throw new Error('Broken.'); }
      const list = sdk.state.get('list') || [1];
      sdk.state.set('list', list);
      return { summary: JSON.stringify(list) };`);
    const evaluate = start([makeStrategy({ code })]);
    evaluate(makeContext(50));
    expect(evaluate(makeContext(51))[0]!.report).toMatchObject({ ok: false });
    expect(summaryOf(evaluate(makeContext(52))[0]!)).toBe('[1]');
  });

  it('is suspended for 30 seconds after two timeouts in a row', () => {
    let now = 0;
    const symbols = ['A', 'B', 'C', 'D'];
    const code = evaluates('while (true) {}');
    const evaluate = start([makeStrategy({ code, symbols })], () => now);
    const step = (bars: number) =>
      evaluate(...symbols.map((symbol) => makeContext(bars, { symbol }))).map(
        ({ report }) => report!.durationMs >= 250,
      );
    expect(step(50)).toEqual([true, true, false, false]);
    now = 29_999;
    expect(step(51)).toEqual([false, false, false, false]);
    now = 30_000;
    expect(step(52)).toEqual([true, false, false, false]);
  });

  it('reports a compilation error while the others run', () => {
    const broken = makeStrategy({ id: 'broken', code: 'const = 5' });
    const [failed, other] = start([broken, healthy])(makeContext());
    expect(failed).toMatchObject({
      report: null,
      lastEvaluatedAt: null,
      compilationError: expect.stringContaining('Unexpected token') as string,
      consoleEvents: [{ level: 'error', label: 'COMPILE' }],
    });
    expect(summaryOf(other!)).toBe(undisturbed);
  });
});

describe('the strategy console', () => {
  it('logs an evaluation from its start to its result', () => {
    const code = evaluates(`
      sdk.log('warn', 'Thin market.', { volume: 1 });
      sdk.log('debug', 'Not shown.');
      sdk.log('info', 5);
      return { matched: true, summary: 'Bought.', signal: 'long', entry: 5, stateUpdates: { count: 2, same: 1 } };`);
    const evaluate = start([makeStrategy({ code })]);
    evaluate(makeContext(50));
    const { consoleEvents } = evaluate(makeContext(51))[0]!;
    expect(consoleEvents.map(({ label }) => label).join(' ')).toBe(
      'EVAL LOG STATE MATCH EVAL LOG MATCH',
    );
    const time = makeContext(50).runtime.generatedAt;
    expect(consoleEvents.slice(0, 4)).toMatchObject([
      { id: `one:AAPL:${time}:1`, timestampEt: '10:04:00', message: 'Evaluating One on AAPL.' },
      { level: 'warn', message: 'Thin market.', details: { volume: 1 } },
      { details: { count: { from: null, to: 2 }, same: { from: null, to: 1 } } },
      { message: 'Bought.', details: { signal: 'long', entry: 5, stop: null, debug: null } },
    ]);
  });

  it('keeps the newest 400 events, even from an endless loop', () => {
    const code = evaluates('for (let i = 0; ; i += 1) sdk.log("info", String(i));');
    const { consoleEvents, report } = start([makeStrategy({ code })])(makeContext())[0]!;
    expect(consoleEvents).toHaveLength(400);
    expect(report!.logs.length).toBeLessThan(500);
  });

  it('is shorter if hundreds of consoles share the memory', () => {
    const code = evaluates('for (let i = 0; i < 400; i += 1) sdk.log("info", String(i));');
    const symbols = Array.from({ length: 400 }, (_, index) => `S${index}`);
    const contexts = symbols.map((symbol) => makeContext(5, { symbol }));
    // On a busy machine a strategy may exceed the time limit.
    const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
    const evaluations = start([makeStrategy({ code, symbols })])(...contexts);
    clock.mockRestore();
    expect(new Set(evaluations.map(({ consoleEvents }) => consoleEvents.length))).toEqual(
      new Set([100]),
    );
  });
});
