import { expect, onTestFinished, test, vi } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyContextInput } from '../context/context-input';
import { createEvaluationEngine } from '../evaluation/engine';
import { createBrowser, holds, swing } from '../fixtures/browser-windows';
import { makeContext, onNextDay } from '../fixtures/make-context';
import { buildStrategyOrder } from '../orders/build-order';
import { planStrategies } from '../plan-strategies';
import { createStateMemory } from './state-memory';

test('a strategy also watches what it has bought in another window', () => {
  const { open } = createBrowser('');
  const [first, second] = [open(swing), open(swing)];
  for (const window of [first, second]) window(50, holds(0));
  let changes = 0;
  second.memory.entered.subscribe(() => (changes += 1));
  first.memory.noteEntry({
    strategyId: 'one',
    symbol: 'AAPL',
    account: makeContext(50, holds(0)).accountName,
  });
  first(51, holds(5));
  expect([changes, second.memory.entered.get()]).toEqual([1, { one: ['AAPL'] }]);
  // Its account may show the shares a moment later.
  second(51, holds(0));
  second(51, holds(5));
  expect(second.memory.entered.get()).toEqual({ one: ['AAPL'] });
  second(52, holds(0));
  expect(second.memory.entered.get()).toEqual({ one: [] });
});

test('a window that doesn’t show the shares of another yet leaves the next bar to that one', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { open } = createBrowser('return { summary: context.position ? "holds" : "buys" };');
  const [first, second] = [open(swing), open(swing)];
  const see = (window: typeof first, bars: number, position: number) =>
    window(bars, holds(position))[0]!.report?.result.summary;
  for (const window of [first, second]) see(window, 50, 0);
  see(first, 50, 5);
  expect([see(second, 51, 0), see(first, 51, 5), see(second, 51, 5)]).toEqual([
    'buys',
    'holds',
    'holds',
  ]);
  // They may also be gone, if the other window was closed meanwhile.
  const third = open(swing);
  see(third, 51, 0);
  see(first, 51, 5);
  see(third, 52, 0);
  vi.advanceTimersByTime(60_000);
  expect(see(third, 52, 0)).toBe('buys');
});

test('a strategy goes on watching what it has bought, and enters only where it runs', () => {
  const now = () => Date.parse('2026-01-05T15:00:00Z');
  const memory = createStateMemory(undefined, now);
  const evaluate = createEvaluationEngine(now, { memory });
  const code = `exports.evaluate = ({ position }, sdk) => position
    ? sdk.actions.signal('exit', 'Sells.', { orderPayload: { side: 'sell' } })
    : sdk.actions.signal('long', 'Buys.', { orderPayload: { side: 'buy', quantity: 1 } });`;
  const strategy = { ...swing, id: 'one', status: 'active', code } as const;
  /** Returns the orders after the user has selected a symbol. */
  const select = (selectedSymbol: string, bars: number, held: Partial<StrategyContextInput>) => {
    const plans = planStrategies([strategy], { selectedSymbol }, memory.entered.get());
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
  expect(select('MSFT', 52, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 53, holds(5))).toEqual(['sell']);
  expect(select('MSFT', 54, holds(0))).toEqual(['nothing']);
  expect(select('MSFT', 55, holds(5))).toEqual([]);
});

test('shares that the user buys after an entry that came to nothing aren’t the strategy’s', () => {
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
  const plans = planStrategies([strategy]);
  const account = makeContext(50, holds(0)).accountName;
  memory.noteEntry({ strategyId: 'one', symbol: 'AAPL', account });
  expect(memory.entered.get()).toEqual({ one: ['AAPL'] });
  // The app was closed until its stop-loss had filled.
  now += 86_400_000;
  for (const shares of [0, 5])
    evaluate({ contexts: [makeContext(50, { ...holds(shares), ...onNextDay(50) })], plans });
  expect(memory.entered.get()).toEqual({ one: [] });
});
