/*
 * Checks how long a strategy keeps watching a symbol that it has entered. An entry is noted in the
 * state memory, evaluations with the account's present shares then confirm or end it, and the list
 * of entered symbols feeds the next plan. The cases cover two windows of one browser, a user who
 * selects another symbol, and an entry that ended while the app was closed. The steps of each test
 * build on each other, so their order matters.
 */
import { expect, test } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContextInput } from '../context/context-input';
import { createEvaluationEngine } from '../evaluation/engine';
import { createBrowser, holds, swing } from '../fixtures/browser-windows';
import { makeContext, onNextDay } from '../fixtures/make-context';
import { buildStrategyOrder } from '../orders/build-order';
import { planStrategies } from '../plan-strategies';
import { createStateMemory } from './state-memory';

test('the next window watches what a strategy has bought in the last one', () => {
  const { open } = createBrowser('');
  const [first, next] = [open(swing), open(swing)];
  let changes = 0;
  // Counts what reaches the second window, which hasn't evaluated anything itself until its own
  // call below.
  next.memory.entered.subscribe(() => (changes += 1));
  first(50, holds(0));
  first.memory.noteEntry({
    strategyId: 'one',
    symbol: 'AAPL',
    account: makeContext(50, holds(0)).accountName,
  });
  first(51, holds(5));
  expect([changes, next.memory.entered.get()]).toEqual([1, { one: ['AAPL'] }]);
  // The second window sees that the shares are gone and ends the watch, though the first one had
  // noted the entry.
  next(52, holds(0));
  expect(next.memory.entered.get()).toEqual({ one: [] });
});

test('a strategy goes on watching what it has bought, and enters only where it runs', () => {
  const now = () => Date.parse('2026-01-05T15:00:00Z');
  const memory = createStateMemory(undefined, now);
  const evaluate = createEvaluationEngine(now, { memory });
  // Sells whenever there is a position and buys otherwise, so a missing order comes from the plan
  // or from the rules around it, not from the strategy.
  const code = `exports.evaluate = ({ position }, sdk) => position
    ? sdk.actions.signal('exit', 'Sells.', { orderPayload: { side: 'sell' } })
    : sdk.actions.signal('long', 'Buys.', { orderPayload: { side: 'buy', quantity: 1 } });`;
  const strategy = { ...swing, id: 'one', status: 'active', code } as const;
  /** Returns the orders after the user has selected a symbol. */
  const select = (selectedSymbol: string, bars: number, held: Partial<StrategyContextInput>) => {
    // The entered symbols are read before the evaluation, so a change that it makes counts only
    // from the next call on.
    const plans = planStrategies([strategy], { selectedSymbol }, memory.entered.get());
    // An empty list means that the strategy didn't run for the context, and 'nothing' that it ran
    // but no order came of it.
    return evaluate({ contexts: [makeContext(bars, held)], plans }).map(
      (run) => buildStrategyOrder(run, 'key')?.intent.side ?? 'nothing',
    );
  };
  expect(select('AAPL', 50, holds(0))).toEqual(['buy']);
  expect(select('MSFT', 51, holds(0))).toEqual([]);
  const account = makeContext(50, holds(0)).accountName;
  memory.noteEntry({ strategyId: 'one', symbol: 'AAPL', account });
  // In another account, the shares aren't its own.
  expect(select('MSFT', 52, holds(5, { account: { broker: 'ib' } }))).toEqual(['nothing']);
  // The noted entry keeps AAPL watched though MSFT is selected. The strategy asks to buy again,
  // but it may only exit here.
  expect(select('MSFT', 52, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 53, holds(5))).toEqual(['sell']);
  // The position has closed. This run was still planned, but it ends the watch, so the same five
  // shares lead to no run below.
  expect(select('MSFT', 54, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 55, holds(5))).toEqual([]);
});

test('shares that the user buys after an entry that came to nothing aren’t the strategy’s', () => {
  // The memory's clock reads this variable at each call, so raising it later moves the memory to
  // the next day.
  let now = Date.parse('2026-01-05T15:00:00Z');
  const memory = createStateMemory(undefined, () => now);
  const evaluate = createEvaluationEngine(undefined, { memory });
  const strategy: ClientStrategyDocument = {
    ...swing,
    id: 'one',
    status: 'active',
    symbols: ['AAPL'],
    code: 'exports.evaluate = () => null;',
  };
  // The strategy names AAPL itself, so it runs there whether or not the symbol counts as entered.
  const plans = planStrategies([strategy]);
  const account = makeContext(50, holds(0)).accountName;
  memory.noteEntry({ strategyId: 'one', symbol: 'AAPL', account });
  expect(memory.entered.get()).toEqual({ one: ['AAPL'] });
  // The app was closed until its stop-loss had filled.
  now += 86_400_000;
  // The order is the point: seeing 0 shares a day later ends the entry, and the 5 that follow must
  // not revive it.
  for (const shares of [0, 5])
    evaluate({ contexts: [makeContext(50, { ...holds(shares), ...onNextDay(50) })], plans });
  expect(memory.entered.get()).toEqual({ one: [] });
});
