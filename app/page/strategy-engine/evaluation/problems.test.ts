import { afterEach, expect, it, vi } from 'vitest';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { makeMatch } from '../fixtures/make-match';
import { createProblemLog } from './problems';

afterEach(() => vi.restoreAllMocks());

it('logs each failure once, and each wait when it starts', () => {
  const lines: string[] = [];
  const write = (...words: unknown[]) => void lines.push(words.join(' '));
  vi.spyOn(console, 'warn').mockImplementation(write);
  vi.spyOn(console, 'info').mockImplementation(write);
  const healthy = makeMatch();
  const waiting = (symbol: string): ClientStrategyEvaluation => {
    return { ...makeMatch({ symbol }), report: null, waitsFor: { text: 'Loading.' } };
  };
  const failing = {
    ...healthy,
    report: { ...healthy.report!, ok: false, error: 'x is undefined' },
  };

  const logProblems = createProblemLog();
  const waits = '[Strategies] "Bounce" waits on AAPL: Loading.';
  const fails = '[Strategies] "Bounce" can\'t be evaluated on AAPL: x is undefined';
  for (const [evaluations, expected] of [
    [[waiting('AAPL'), waiting('MSFT')], [waits]],
    [[healthy, waiting('MSFT')], []],
    [[failing], [fails]],
    [[healthy], []],
    [[failing], []],
    [[waiting('AAPL')], [waits]],
  ] as const) {
    logProblems(evaluations);
    expect(lines.splice(0)).toEqual(expected);
  }
});
