import { describe, expect, it, vi } from 'vitest';
import { makeContext } from '../fixtures/make-context';
import { evaluates, makeStrategy, startEngine } from '../fixtures/start-engine';

describe('the strategy console', () => {
  it('logs an evaluation from its start to its result', () => {
    const code = evaluates(`
      sdk.log('warn', 'Thin market.', { volume: 1 });
      sdk.log('debug', 'Not shown.');
      sdk.log('info', 5);
      return { matched: true, summary: 'Bought.', signal: 'long', entry: 5, stateUpdates: { count: 2, same: 1 } };`);
    const evaluate = startEngine([makeStrategy({ code })]);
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
    const { consoleEvents, report } = startEngine([makeStrategy({ code })])(makeContext())[0]!;
    expect(consoleEvents).toHaveLength(400);
    expect(report!.logs.length).toBeLessThan(500);
  });

  it('is shorter if hundreds of consoles share the memory', () => {
    const code = evaluates('for (let i = 0; i < 400; i += 1) sdk.log("info", String(i));');
    const symbols = Array.from({ length: 400 }, (_, index) => `S${index}`);
    const contexts = symbols.map((symbol) => makeContext(5, { symbol }));
    // On a busy machine a strategy may exceed the time limit.
    const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
    const evaluations = startEngine([makeStrategy({ code, symbols })])(...contexts);
    clock.mockRestore();
    expect(new Set(evaluations.map(({ consoleEvents }) => consoleEvents.length))).toEqual(
      new Set([100]),
    );
  });
});
