/*
 * The account here holds contracts that share a ticker or aren't US shares, and the tests check
 * that the service never mixes them up in positions, orders and fills. Before each test the
 * Gateway gets its prices and holdings, and then the service starts and finds them. The US share
 * goes by its plain ticker, while a symbol such as AAPL=712345671 names another contract and comes
 * with an `instrument` that describes it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Line } from './helper-process';
import {
  gateway,
  openOrders,
  readAccount,
  readTrades,
  startGateway,
  startService,
  stopBoth,
  submit,
  ticket,
  typedOrder,
} from './ib-service-fixture';

const dollars = { currency: 'USD', exchange: null };
const toronto = {
  symbol: 'AAPL=532640894',
  instrument: { name: 'AAPL', securityType: 'STK', exchange: 'NEOE', currency: 'CAD' },
};

beforeEach(async () => {
  await startGateway({ prices: { AAPL: 300, 'AAPL in Toronto': 38, 'ES future': 6900 } });
  gateway.hold('AAPL in Toronto', 100, 36);
  gateway.hold('IBTA in London', 50, 6);
  gateway.hold('AAPL call', 2, 1040.7);
  gateway.hold('AAPL put', -1, 400);
  gateway.hold('ES future', 1, 337_000);
  gateway.hold('Treasury bond', 5000, 1);
  startService();
});
afterEach(stopBoth);

/**
 * Each call reads the account anew, so it can be polled. It gives undefined when no position has
 * that symbol.
 */
const heldOf = async (symbol: string) => {
  const { positions } = await readAccount();
  return (positions as Line[]).find((one) => one.symbol === symbol);
};

test("tells other contracts from the US share, with IB's own amounts", async () => {
  gateway.hold('AAPL', 10, 200);
  await readAccount();
  // The daily amount may come later than the position, so the test asks until it is there before
  // it compares the whole list.
  await vi.waitFor(async () =>
    expect(await heldOf('AAPL=712345671')).toMatchObject({ dailyPnL: 100 }),
  );
  const positions = (await readAccount()).positions as Line[];
  // Average cost is per contract, as the call shows: 2 × 1040.7 = 2081.4, and 2500 - 2081.4 =
  // 418.6, compared with closeTo because of binary fractions. The short put has a negative value,
  // so its profit is -310 + 400 = 90.
  expect(positions).toMatchObject([
    {
      ...toronto,
      dailyPnL: null,
      position: 100,
      averageCost: 36,
      marketValue: 3800,
      unrealizedPnL: 200,
    },
    {
      symbol: 'IBTA=280290570',
      instrument: { name: 'IBTA', securityType: 'STK', exchange: 'LSEETF', currency: 'USD' },
    },
    {
      symbol: 'AAPL=712345671',
      instrument: { ...dollars, name: 'AAPL 270115C00300000', securityType: 'OPT' },
      marketValue: 2500,
      unrealizedPnL: expect.closeTo(418.6) as number,
    },
    {
      symbol: 'AAPL=712345672',
      instrument: { ...dollars, name: 'AAPL 270115P00250000', securityType: 'OPT' },
      marketValue: -310,
      unrealizedPnL: 90,
    },
    {
      instrument: { name: 'ESH7', securityType: 'FUT', exchange: 'CME' },
      marketValue: 345_000,
      unrealizedPnL: 8000,
    },
    { instrument: { securityType: 'BOND' }, position: 5000, marketValue: 5060, unrealizedPnL: 60 },
    { symbol: 'AAPL', position: 10, marketValue: 3000, unrealizedPnL: 1000 },
  ]);
  expect(positions.at(-1)).not.toHaveProperty('instrument');
});

test('names the listing in orders and fills, and sells the US share alone', async () => {
  await readAccount();
  const sale = { ...typedOrder, symbol: 'AAPL in Toronto', action: 'SELL', totalQuantity: 40 };
  // The limit of 40 lies above the price of 38, so the sale stays open long enough to be read. At
  // 41 it fills, at the market's price and not at its limit, and leaves 100 - 40 = 60 shares.
  gateway.placeManually({ ...sale, lmtPrice: 40 });
  expect(await openOrders()).toMatchObject([{ ...toronto, totalQuantity: 40 }]);

  gateway.setPrice('AAPL in Toronto', 41);
  await vi.waitFor(async () => {
    const { executions } = await readTrades();
    expect(executions).toMatchObject([{ ...toronto, quantity: 40, price: 41 }]);
  });
  expect(await heldOf(toronto.symbol)).toMatchObject({ position: 60 });

  // The quantity equals what is left in Toronto. A mix-up would bring that position to 0 instead
  // of opening a short one of 60 US shares.
  await submit({ ...ticket, side: 'sell', quantity: 60, limitPrice: 300 });
  expect(await heldOf('AAPL')).toMatchObject({ position: -60 });
  expect(await heldOf(toronto.symbol)).toMatchObject({ position: 60 });
});

test('counts a spread by its options, and an exchange of currencies by the portfolio', async () => {
  await readAccount();
  const purchase = { ...typedOrder, action: 'BUY', orderType: 'MKT', outsideRth: true };
  gateway.placeManually({ ...purchase, symbol: 'AAPL spread' });
  gateway.placeManually({ ...purchase, symbol: 'dollars in shekels', totalQuantity: 5000 });
  gateway.setPrice('AAPL', 301);
  const bought = ['AAPL=712345671', 'AAPL=712345672', 'USD=44495102'];
  // The spread appears as a fill of each option, not as one of its own: the call grows from 2 to
  // 3, worth 3 × 1250 = 3750. Fills and positions are polled together, as they need not arrive at
  // the same moment.
  await vi.waitFor(async () => {
    const { executions } = await readTrades();
    expect((executions as Line[]).map(({ symbol }) => symbol)).toEqual(bought);
    expect(await heldOf('AAPL=712345671')).toMatchObject({ position: 3, marketValue: 3750 });
    expect(await heldOf('USD=44495102')).toMatchObject({ position: 5000, marketValue: 18_250 });
  });
  expect(await heldOf('AAPL=28812380')).toBeUndefined();
});

// The account holds IBTA in London, so a known ticker isn't enough. The empty list shows that the
// Gateway has no order from this attempt.
test('refuses an order for a ticker that only London has', async () => {
  expect(await submit({ ...ticket, symbol: 'IBTA', limitPrice: 6 })).toMatchObject({
    success: false,
    error: "IBTA isn't a US share at Interactive Brokers.",
  });
  expect(gateway.orders).toEqual([]);
});
