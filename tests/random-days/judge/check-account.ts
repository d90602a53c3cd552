import type { Check } from '.';

/** Amounts are rounded to cents on the way. */
const TOLERANCE = 0.02;

/** Positions, cash and results, as the server returns them and as each window shows them. */
export const checkAccount: Check = ({ ledger, account, computer }) => {
  const faults: string[] = [];
  const expect = (what: string, found: number | null | undefined, expected: number) => {
    if (found != null && Math.abs(found - expected) < TOLERANCE) return;
    faults.push(`${what} is ${found}, but the fills make it ${expected.toFixed(2)}.`);
  };

  const listed = new Map(account.positions.map((position) => [position.symbol, position]));
  let openResult = 0;
  for (const [symbol, { quantity, averagePrice }] of ledger.holdings) {
    const position = listed.get(symbol);
    expect(`The position in ${symbol}`, position?.position ?? 0, quantity);
    expect(`The average price of ${symbol}`, position?.averageCost, averagePrice);
    // Without a price since the server's start, this is no number, and nothing is compared.
    const result = quantity * (computer.prices.get(symbol)! - averagePrice);
    if (!Number.isNaN(result))
      expect(`The open result of ${symbol}`, position?.unrealizedPnL, result);
    openResult += result;
  }
  expect('The number of positions', listed.size, ledger.holdings.size);
  expect('The cash', account.cashBalance, ledger.cash);
  expect('The realized result', account.realizedPnL, ledger.realized);
  if (!Number.isNaN(openResult)) {
    expect('The open result', account.unrealizedPnL, openResult);
    expect(
      'The account’s value',
      account.netLiquidation,
      ledger.startingCash + ledger.realized + openResult,
    );
    // There was no position this morning.
    expect('The result of the day', account.dailyPnL, ledger.realized + openResult);
  }

  for (const [index, window] of computer.windows.entries()) {
    const shown = new Map(window.listPositions().map((one) => [one.symbol, one.position]));
    for (const symbol of new Set([...ledger.holdings.keys(), ...shown.keys()])) {
      const held = ledger.holdings.get(symbol)?.quantity ?? 0;
      expect(`In window ${index + 1}, the position in ${symbol}`, shown.get(symbol) ?? 0, held);
    }
  }
  return faults;
};
