/*
 * Runs faulty strategies through the evaluation engine and checks that each failure stays in its
 * own report. Strategies are written as code strings, and in the first tables a healthy one runs
 * in the same engine, its summary compared with one taken when it ran alone. The later tests keep
 * one engine over several contexts, because state, suspension and set times carry over from one
 * call to the next. There, the order of the calls and the times or bar counts of their contexts
 * are part of the case.
 */
import { describe, expect, it, vi } from 'vitest';
import type { BrokerPosition } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeContext } from '../fixtures/make-context';
import { evaluates, makeStrategy, startEngine, summaryOf } from '../fixtures/start-engine';
import { planStrategies } from '../plan-strategies';
import { createEvaluationEngine } from './engine';

describe('a faulty strategy', () => {
  // Its summary joins values from the bars, the bar series, the indicators, the symbols and the
  // SDK, so that damage done to them by a neighbour changes the string.
  const healthy = makeStrategy({
    id: 'healthy',
    code: evaluates(`
      const { bars, indicators, barSeries } = context;
      return { summary: [bars.length, bars[0].close, bars.at(-1).date, barSeries['1 min'].length,
        indicators.ema9, context.symbols.AAPL.bars.length, typeof sdk.ta.sma].join() };`),
  });
  // Taken while the tests are collected, from an engine without a faulty strategy.
  const undisturbed = summaryOf(startEngine([healthy])(makeContext())[0]!);
  /** On a busy machine, the healthy one may be stopped for its time, too: then it runs again. */
  const seeHealthyBeside = (other: ClientStrategyDocument) =>
    expect.poll(() => summaryOf(startEngine([other, healthy])(makeContext())[1]!));

  // A string in the last column has to occur in the error, a pattern has to match it. The pattern
  // for the thrown bars admits 402 to 1,102 characters: the message keeps its start but may not
  // grow with the data.
  it.each([
    ['throws', `throw new Error('Broken.')`, 'Broken.'],
    ['throws null', 'throw null', 'Unknown strategy engine error'],
    [
      'throws an error that writes its message itself',
      `throw new (class extends Error { get message() { return 'Broken.'; } })()`,
      'Unknown strategy engine error',
    ],
    ['throws its bars', 'throw new Error(JSON.stringify(context.bars))', /^\[\{.{400,1100}$/],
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
  ])('fails alone when it %s', async (_, body, error) => {
    const broken = makeStrategy({ id: 'broken', code: evaluates(body) });
    const [failed] = startEngine([broken])(makeContext());
    // A run that fails halfway must leave neither a signal nor new state behind.
    expect(failed!.report).toMatchObject({
      ok: false,
      nextState: {},
      result: { matched: false, actions: [], summary: 'Strategy evaluation failed.' },
    });
    expect(failed!.report!.error).toMatch(error);
    // The faulty strategy comes first in the list, so the healthy one is read at index 1. Without
    // the await, the test would end before the poll has compared anything.
    await seeHealthyBeside(broken).toBe(undisturbed);
  });

  // Whether these runs succeed is left open. Reversed bars would change the first close and the
  // last date in the healthy summary, and the emptied series its count.
  it.each([
    [
      'sorts and truncates its bar lists',
      'context.bars.reverse(); context.barSeries["1 min"].length = 0;',
    ],
    ['deletes the fields of its context', 'for (const key in context) delete context[key];'],
  ])('does not affect others when it %s', async (_, body) => {
    const rude = makeStrategy({ id: 'rude', code: evaluates(body) });
    await seeHealthyBeside(rude).toBe(undisturbed);
  });

  // Stored documents may break their type. For example, `resolveEvaluationBarSize` gets past a
  // null definition by optional chaining, and hands the number 5 to `readText`.
  it.each([
    { code: null },
    { definition: null },
    { definition: { trigger: { evaluationTime: 5 } } },
  ])('does not affect others when its file says %j', async (written: object) => {
    await seeHealthyBeside(makeStrategy(written)).toBe(undisturbed);
  });

  // Returning nonsense is no error: the run stays ok, and unusable fields give way to defaults.
  // The rejected promise must also be handled, since Vitest fails a run that has unhandled
  // rejections.
  it.each([
    '5',
    '"buy"',
    '[1, 2]',
    'Promise.reject(new Error("later"))',
    '{ matched: 0, title: {}, summary: 7, signal: "up", actions: 5, stateUpdates: [], entry: "x" }',
    '{ actions: [null, 3, "buy"], stop: NaN, target: {} }',
  ])('does not match when it returns %s', (returned) => {
    const [{ report }] = startEngine([makeStrategy({ code: evaluates(`return ${returned};`) })])(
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
    // The defaults replace only undefined, so a price may be absent or null, while a NaN, an
    // object or "x" that got through would still fail the comparison.
    const { entry = null, stop = null, target = null } = report!.result;
    expect([entry, stop, target]).toEqual([null, null, null]);
  });

  // The run at 50 bars stores [1]. The one at 51 pushes 2 into that same list and then throws. If
  // the engine kept the changed list, the run at 52 would return [1,2].
  it('keeps its previous state after an error, even nested values', () => {
    const code = evaluates(`
      if (context.bars.length === 51) { sdk.state.list.push(2); throw new Error('Broken.'); }
      const list = sdk.state.get('list') || [1];
      sdk.state.set('list', list);
      return { summary: JSON.stringify(list) };`);
    const evaluate = startEngine([makeStrategy({ code })]);
    evaluate(makeContext(50));
    expect(evaluate(makeContext(51))[0]!.report).toMatchObject({ ok: false });
    expect(summaryOf(evaluate(makeContext(52))[0]!)).toBe('[1]');
  });

  // A and B time out, which suspends C and D. After 30 seconds a single further timeout is enough
  // to suspend the strategy again, so only A gets a try.
  it('is suspended for 30 seconds after two timeouts in a row', () => {
    let now = 0;
    const symbols = ['A', 'B', 'C', 'D'];
    const code = evaluates('while (true) {}');
    const evaluate = startEngine([makeStrategy({ code, symbols })], () => now);
    // Tells for each symbol whether it ran on this very context; a run that timed out counts, too.
    // The bar count differs at each step because an unchanged evaluation key would not run again.
    const step = (bars: number) =>
      evaluate(...symbols.map((symbol) => makeContext(bars, { symbol }))).map(
        ({ lastEvaluatedAt, context }) => lastEvaluatedAt === context.runtime.generatedAt,
      );
    expect(step(50)).toEqual([true, true, false, false]);
    now = 29_999;
    expect(step(51)).toEqual([false, false, false, false]);
    now = 30_000;
    expect(step(52)).toEqual([true, false, false, false]);
    // The clock was set back.
    now = -3_600_000;
    // The last suspension began at 30,000. Measured by the clock alone, it would now last for more
    // than an hour.
    expect(step(53)).toEqual([true, false, false, false]);
  });

  describe('at a trigger', () => {
    const closes = (body: string) =>
      makeStrategy({
        code: `exports.metadata = { schedule: { triggers: [{ key: 'flat', at: '15:55' }] } };
          ${evaluates(`${body}\nreturn { matched: true, summary: 'Closes.' };`)}`,
      });
    // The position and the fresh price are needed for late runs: `followTriggers` ends late
    // triggers that have nothing to exit, and `findLateTriggers` returns no keys on an old price.
    const at = (time: string) =>
      makeContext(50, {
        now: `2026-01-05T${time}-05:00`,
        watchItem: { lastPrice: 1, lastUpdate: `2026-01-05T${time}-05:00`, status: 'streaming' },
        position: { symbol: 'AAPL', position: 10 } as BrokerPosition,
      });

    it('is repeated if it was stopped', () => {
      let isBusy = true;
      // Blocks for 260 ms, just over the limit of 250, until `isBusy` is cleared. The same code
      // can thus be stopped once and then succeed.
      vi.stubGlobal('work', () => {
        for (const end = performance.now() + 260; isBusy && performance.now() < end;);
      });
      const evaluate = startEngine([closes('work();')]);
      expect(evaluate(at('15:55:10'))[0]!.report).toMatchObject({ ok: false, isStopped: true });
      isBusy = false;
      // `endTrigger` leaves the day unchanged after a stopped run, so the trigger is still open
      // when its window has passed.
      expect(summaryOf(evaluate(at('15:56:00'))[0]!)).toBe('Closes.');
      vi.unstubAllGlobals();
    });

    it('runs late once its code compiles again', () => {
      // The engine is created directly because the plans change between calls, which makes it
      // prepare the strategies again.
      const evaluate = createEvaluationEngine();
      const run = (time: string, body: string) =>
        evaluate({ contexts: [at(time)], plans: planStrategies([closes(body)]) })[0]!;
      // Nothing is due yet, but this call is needed: it records the trigger as still to come. One
      // that has passed before the strategy is first seen counts as over.
      expect(run('15:54:00', '').report).toBeNull();
      expect(run('15:54:50', 'const = 5;').compilationError).toContain('Unexpected token');
      run('15:56:00', 'const = 5;');
      expect(summaryOf(run('15:57:00', ''))).toBe('Closes.');
    });

    it('runs once its code is mended', () => {
      const evaluate = createEvaluationEngine();
      const run = (time: string, body: string) =>
        evaluate({ contexts: [at(time)], plans: planStrategies([closes(body)]) })[0]!;
      expect(run('15:55:10', '\nholds;').report?.error).toBe('holds is not defined (line 3)');
      expect(run('15:55:20', '\nholds;').report?.ok).toBe(false);
      // The failure was noted with the code that caused it. Other code opens the trigger again, so
      // it runs late, two minutes after its time.
      expect(summaryOf(run('15:57:00', ''))).toBe('Closes.');
    });
  });

  it('reports a compilation error while the others run', () => {
    const broken = makeStrategy({ id: 'broken', code: 'const = 5' });
    const [failed, other] = startEngine([broken, healthy])(makeContext());
    // The strategy never ran, so it has no report and no time of evaluation. The array also
    // demands that the console holds exactly one event.
    expect(failed).toMatchObject({
      report: null,
      lastEvaluatedAt: null,
      compilationError: expect.stringContaining('Unexpected token') as string,
      consoleEvents: [{ level: 'error', label: 'COMPILE' }],
    });
    expect(summaryOf(other!)).toBe(undisturbed);
  });
});
