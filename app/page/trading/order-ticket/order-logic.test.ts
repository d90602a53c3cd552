import { expect, it } from 'vitest';
import { on, open, signal, stopEdit } from './fixtures/ticket';
import { buildOrderRequest, computeFigures, orderTicketPresets } from './order-logic';
import type { Ticket } from './ticket';

const build = (ticket: Ticket, figures = computeFigures(ticket, 100)) =>
  buildOrderRequest('AAPL', ticket, figures, { outsideRth: true, tif: 'DAY', closesOnly: false });

it.each([
  [
    'a limit order',
    open({ quantity: '10', takeProfit: on('2'), stopLoss: on('1') }),
    {
      orderType: 'limit',
      limitPrice: 100,
      stopPrice: null,
      capturedPrice: 100,
      lockCapturedPrice: true,
      enableTakeProfit: true,
      takeProfit: { enabled: true, percent: 2, targetPrice: 102 },
      enableStopLoss: true,
      stopLoss: { enabled: true, percent: 1, triggerPrice: 99 },
    },
  ],
  [
    'a locked market order',
    open({ orderType: 'market' }),
    { limitPrice: null, stopPrice: null, capturedPrice: 100, lockCapturedPrice: true },
  ],
  [
    'a true market order',
    open({ orderType: 'market', locksPrice: false }),
    { limitPrice: null, referencePrice: 100, capturedPrice: null, lockCapturedPrice: false },
  ],
  [
    'a short sale by stop order, with the take-profit below it',
    open({
      side: 'sell',
      orderType: 'stop',
      prices: { limit: '1', stop: '25.4' },
      takeProfit: on('50'),
      prefill: signal,
    }),
    {
      side: 'sell',
      limitPrice: 25.4,
      stopPrice: 25.4,
      capturedPrice: null,
      lockCapturedPrice: false,
      takeProfit: { targetPrice: 12.7 },
      enableStopLoss: false,
      orderRef: 'PYSTRAT-abc',
    },
  ],
])('builds the request for %s', (_name, ticket, expected) => {
  const figures = computeFigures(ticket, 100);
  expect(figures.isComplete).toBe(true);
  const request = build(ticket, figures);
  expect(request).toMatchObject({ symbol: 'AAPL', outsideRth: true, ...expected });
  expect('stopLoss' in request).toBe(request.enableStopLoss);
});

it.each([
  ['no quantity', open({ quantity: '' }), 100],
  ['a quantity below zero', open({ quantity: '-5' }), 100],
  ['a price of 0', open({ prices: { limit: '0', stop: null } }), 100],
  ['no price', open({ prices: { limit: '', stop: null } }), 100],
  ['no market price for a market order', open({ orderType: 'market' }), null],
  ['an exit without its distance', open({ takeProfit: on('') }), 100],
  ['a stop-loss price of 0', open({ stopLoss: on('100') }), 100],
])('treats an order with %s as incomplete', (_name, ticket, lastPrice) => {
  expect(computeFigures(ticket, lastPrice).isComplete).toBe(false);
});

it.each([
  ['12.7', 12],
  ['0.5', 0],
  ['0.02', 0],
])('reads a quantity of %s as %i whole shares', (quantity, shares) => {
  expect(computeFigures(open({ quantity }), 100).quantity).toBe(shares);
});

it.each([
  ['buy', '102', true],
  ['buy', '100', false],
  ['sell', '98', true],
  ['sell', '102', false],
] as const)(
  'a %s limit of %s at a price of 100 has passed its stop-loss: %s',
  (side, limit, is) => {
    const ticket = open({ side, prices: { limit, stop: null }, stopLoss: on('1') });
    expect(computeFigures(ticket, 100).isStopPassed).toBe(is);
  },
);

it('computes the notional, and the profit and loss at the exits', () => {
  const ticket = open({ quantity: '10.9', takeProfit: on('2'), stopLoss: on('1') });
  const figures = computeFigures(ticket, 55);
  expect(figures).toMatchObject({ quantity: 10, notional: 1000 });
  expect(figures.takeProfit?.amount).toBeCloseTo(20);
  expect(figures.stopLoss?.amount).toBeCloseTo(10);
});

it.each([
  ['sell', 30, 15, false],
  ['sell', 30, 30, false],
  ['buy', -30, 30, false],
  ['sell', 30, 31, false],
  ['buy', 30, 15, true],
  ['sell', null, 15, true],
  // It closes whole shares only.
  ['sell', 0.5, 15, true],
] as const)(
  'to %s with a position of %j, an order for %i has exits: %s',
  (side, held, quantity, takesExits) => {
    const ticket = open({ side, quantity: String(quantity), stopLoss: on('1') });
    const figures = computeFigures(ticket, 100, held);
    expect(figures).toMatchObject({ takesExits, isComplete: true });
    const request = build(ticket, figures);
    expect(request.enableStopLoss).toBe(takesExits);
  },
);

it.each([
  ['SPY', 700, [50, 100, 250]],
  ['BTC-USD', 108_000, [1, 2, 5]],
  ['DOGE-USD', 0.2, [10_000, 20_000, 50_000]],
  ['ETH-USD', null, [1, 2, 5]],
])('offers quantities that fit %s', (symbol, price, presets) => {
  expect(orderTicketPresets(symbol, price)).toEqual(presets);
});

it('gives a stop-loss half a percent of room beyond its trigger', () => {
  const ticket = open({ stopLoss: on('1') });
  const { stopLoss } = build(ticket);
  const room = expect.closeTo(98.505, 6) as number;
  expect(stopLoss).toEqual({ enabled: true, percent: 1, triggerPrice: 99, limitPrice: room });
});

it.each([
  ['sell', 100, '50', 49.75],
  ['sell', 100, '0.04', 0.0001],
  ['buy', -100, '500', 502.5],
  ['sell', null, '50', 50],
] as const)(
  'a stop to %s with a position of %j and the trigger %s has the limit %d',
  (side, held, stop, limit) => {
    const ticket = open({ side, orderType: 'stop', prices: { limit: null, stop } });
    const request = build(ticket, computeFigures(ticket, 100, held));
    expect(request.stopPrice).toBe(Number(stop));
    expect(request.limitPrice).toBeCloseTo(limit, 6);
  },
);

it('keeps a part of a share in an edited order, and only there', () => {
  const edit = { ...stopEdit, quantity: 0.5 };
  const readQuantity = (quantity: string) => computeFigures(open({ edit, quantity }), 100).quantity;
  expect([readQuantity('0.5'), readQuantity('0.7'), readQuantity('1.7')]).toEqual([0.5, 0, 1]);
});
