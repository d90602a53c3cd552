/*
 * Plays a fixed series of minute bars through the evaluation engine, and compares the bars that
 * give a long signal with the indexes in a fixture. Rules written as data and a strategy written
 * as code take the same path through `playBars`, so both are held to the same expectations.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { IrCondition } from '../../../shared/strategy-decisions';
import { minuteBars } from '../fixtures/candles';
import { makeContext } from '../fixtures/make-context';
import signals from '../fixtures/signals.json';
import { planStrategies } from '../plan-strategies';
import { createEvaluationEngine } from './engine';

// On a busy machine a strategy may exceed the time limit.
beforeEach(() => void vi.spyOn(performance, 'now').mockReturnValue(0));
afterEach(() => vi.restoreAllMocks());

type Rule = Pick<IrCondition, 'left' | 'operator' | 'right'> & { signals: number[] };

/** Evaluates the bars one by one, and returns the indexes of those with a signal. */
function playBars(strategy: Partial<ClientStrategyDocument>): number[] {
  // One engine serves the whole series, because a crossing needs what was noted on the bar before.
  const evaluate = createEvaluationEngine();
  const plans = planStrategies([{ id: 'one', status: 'active', symbols: ['AAPL'], ...strategy }]);
  // The context for index 0 has one bar, so a strategy sees the bars up to its own and none after
  // it.
  return minuteBars.flatMap((_, index) => {
    const [evaluation] = evaluate({ contexts: [makeContext(index + 1)], plans });
    // A failed evaluation must not pass for a bar without a signal.
    if (!evaluation?.report?.ok) throw new Error(evaluation?.report?.error ?? 'Not evaluated.');
    return evaluation.report.result.signal === 'long' ? [index] : [];
  });
}

const nameRule = ({ left, operator, right }: Rule) =>
  [left, operator, right].map((part) => JSON.stringify(part)).join(' ');

describe('signals on the expected bars', () => {
  // The expected bars were determined independently, from the same candles.
  it.each((signals as Rule[]).map((rule) => [nameRule(rule), rule] as const))('%s', (_, rule) => {
    const irSpec = {
      requiredBarSizes: ['1 min'],
      conditions: [rule],
      entry: { direction: 'long', mode: 'signal' } as const,
    };
    expect(playBars({ source: 'ir', irSpec })).toEqual(rule.signals);
  });

  it('from a strategy written as code', () => {
    // The value of the bar before has to be read before the new one replaces it. It is null until
    // both averages exist.
    const code = `
      exports.evaluate = (context, { ta, state, price, actions }) => {
        const [fast, slow] = [ta.ema(context.bars, 5), ta.sma(context.bars, 12)];
        const before = state.get('difference');
        state.set('difference', fast === null || slow === null ? null : fast - slow);
        return price.crossedAbove(before, state.get('difference'), 0)
          ? actions.signal('long', 'Crossed above.')
          : null;
      };`;
    // The code repeats the first rule of the fixture, so that rule has to stay first.
    expect(playBars({ code })).toEqual((signals as Rule[])[0]!.signals);
  });
});
