import { expect, test } from 'vitest';
import type {
  BrokerExecution,
  BrokerOrder,
  BrokerPosition,
  StrategyShares,
} from '../../../shared/broker-records';
import { makeContext } from '../fixtures/make-context';
import { evaluates, makeStrategy, startEngine, summaryOf } from '../fixtures/start-engine';

const makeLeg = (orderRef: string, action: 'BUY' | 'SELL', remaining: number) =>
  ({
    orderId: orderRef,
    symbol: 'AAPL',
    role: 'stop-loss',
    orderType: 'STP LMT',
    status: 'Submitted',
    parentId: 'filled',
    filled: 0,
    action,
    remaining,
    orderRef,
  }) as BrokerOrder;

test.each<[string, number, BrokerOrder[], string, number?]>([
  [
    'its own while a Python strategy without a stop-loss has sold more short',
    -40,
    [makeLeg('strategy:one:1', 'SELL', 31)],
    '31 at 101',
    -71,
  ],
  [
    'its own while a Python strategy has sold more short',
    -40,
    [makeLeg('strategy:one:1-SL', 'SELL', 31), makeLeg('PYSTRAT-a', 'BUY', 71)],
    '31 at 101',
  ],
  [
    'its own while the account shows none',
    0,
    [makeLeg('strategy:one:1-SL', 'SELL', 31), makeLeg('PYSTRAT-a', 'BUY', 31)],
    '31 at 101',
  ],
  [
    'shares of another day at the cost of those that the account shows',
    4,
    [makeLeg('strategy:one:3', 'SELL', 11), makeLeg('MANUAL-1', 'BUY', 7)],
    '11 at 99',
  ],
  [
    'its own short position beside more shares',
    40,
    [makeLeg('strategy:one:2', 'BUY', 31), makeLeg('PYSTRAT-a', 'SELL', 71)],
    '-31 at 103',
  ],
  [
    'none of another strategy',
    -40,
    [makeLeg('strategy:two:1', 'SELL', 31), makeLeg('PYSTRAT-a', 'BUY', 71)],
    '-40 at 99',
  ],
  [
    'none that were sold while its stop-loss is still listed',
    0,
    [makeLeg('strategy:one:1', 'SELL', 31)],
    '0 at 99',
  ],
  [
    'all of the account’s where that shows more',
    50,
    [makeLeg('strategy:one:1', 'SELL', 31), makeLeg('PYSTRAT-a', 'BUY', 71)],
    '50 at 99',
  ],
])('a strategy sees %s', (_, position, openOrders, expected, shares = 0) => {
  const code = evaluates(
    `return { summary: context.position.position + ' at ' + context.position.averageCost };`,
  );
  const fill = { symbol: 'AAPL', quantity: 10 };
  const fills = [
    { ...fill, action: 'BUY', price: 100, orderRef: 'strategy:one:1' },
    { ...fill, action: 'BUY', price: 102, orderRef: 'strategy:one:1' },
    { ...fill, action: 'SELL', price: 103, orderRef: 'strategy:one:2' },
    { ...fill, action: 'SELL', price: 105, orderRef: 'PYSTRAT-a' },
  ] as BrokerExecution[];
  const held = { symbol: 'AAPL', position, averageCost: 99 } as BrokerPosition;
  const strategyShares = [{ strategyId: 's', symbol: 'AAPL', shares } as StrategyShares];
  const context = makeContext(50, { position: held, openOrders, fills, strategyShares });
  expect(summaryOf(startEngine([makeStrategy({ code })])(context)[0]!)).toBe(expected);
});
