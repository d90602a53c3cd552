import { expect, test } from 'vitest';
import type { StrategyContextInput } from './context/context-input';
import { createEvaluationEngine } from './evaluation/engine';
import { holds, swing } from './fixtures/browser-windows';
import { makeContext } from './fixtures/make-context';
import { buildStrategyOrder } from './orders/build-order';
import { listOwnSymbols, planStrategies } from './plan-strategies';

test('a strategy goes on watching what it has bought, and enters only where it runs', () => {
  const evaluate = createEvaluationEngine(() => Date.parse('2026-01-05T15:00:00Z'));
  const code = `exports.evaluate = ({ position }, sdk) => position
    ? sdk.actions.signal('exit', 'Sells.', { orderPayload: { side: 'sell' } })
    : sdk.actions.signal('long', 'Buys.', { orderPayload: { side: 'buy', quantity: 1 } });`;
  const strategy = { ...swing, id: 'one', status: 'active', code } as const;
  /** Returns the orders on AAPL after the user has selected a symbol. */
  const select = (selectedSymbol: string, bars: number, held: Partial<StrategyContextInput>) => {
    const { openOrders = [], strategyShares } = held;
    const orders = openOrders.map((order) => ({ ...order, symbol: 'AAPL' }));
    const own = listOwnSymbols({ strategyShares, openOrders: orders });
    const plans = planStrategies([strategy], { selectedSymbol }, own);
    return evaluate({ contexts: [makeContext(bars, held)], plans }).map(
      (run) => buildStrategyOrder(run, 'key').intent?.side ?? 'nothing',
    );
  };
  expect(select('AAPL', 50, holds(0))).toEqual(['buy']);
  expect(select('MSFT', 51, holds(5))).toEqual([]);
  expect(select('MSFT', 52, holds(0, { entry: true }))).toEqual(['nothing']);
  expect(select('MSFT', 53, holds(5, { own: 5 }))).toEqual(['sell']);
  expect(select('MSFT', 54, holds(0))).toEqual([]);
});
