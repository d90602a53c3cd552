import type { BrokerOrder } from '../../../app/shared/broker-records';
import { etDateOf } from '../../../app/shared/market-time';
import type { Check, Evidence } from '.';
import { keepLedger } from './ledger';

/** Amounts are rounded to cents on the way. */
const TOLERANCE = 0.02;

const describeOrder = ({ orderId, action, remaining, symbol }: BrokerOrder) =>
  `${orderId} ${action} ${remaining} ${symbol}`;

/** Positions, cash and results, as the server returns them and as each window shows them. */
export const checkAccount: Check = (evidence) => {
  const { plan, ledger, entered, account, trades, computer } = evidence;
  const faults: string[] = [];
  const expect = (what: string, found: number | null | undefined, expected: number) => {
    // Without a price, there is nothing to compare.
    if (Number.isNaN(expected) || (found != null && Math.abs(found - expected) < TOLERANCE)) return;
    faults.push(`${what} is ${found}, but the fills make it ${expected.toFixed(2)}.`);
  };

  const listed = new Map(account.positions.map((position) => [position.symbol, position]));
  let openResult = 0;
  let value = ledger.cash;
  for (const [symbol, { quantity, averagePrice }] of ledger.holdings) {
    const position = listed.get(symbol);
    const price = computer.broker.findPrice(symbol) ?? NaN;
    const result = quantity * (price - averagePrice);
    openResult += result;
    value += quantity * price;
    expect(`The position in ${symbol}`, position?.position ?? 0, quantity);
    expect(`The average price of ${symbol}`, position?.averageCost, averagePrice);
    expect(`The open result of ${symbol}`, position?.unrealizedPnL, result);
  }
  const result = ledger.realized + openResult;
  expect('The number of positions', listed.size, ledger.holdings.size);
  expect('The cash', account.cashBalance, ledger.cash);
  // Alpaca has no such figure.
  if (plan.broker !== 'alpaca') {
    expect('The realized result', account.realizedPnL, ledger.realized);
  }
  expect('The open result', account.unrealizedPnL, openResult);
  expect("The account's value", account.netLiquidation, value);
  if (entered.length === 0 && !hasTradedUnpriced(evidence))
    expect('The result of the day', account.dailyPnL, result - findEarlierResult(evidence));

  const works = computer.broker.listOpenOrders?.();
  const known = new Map(trades.openOrders.map((one) => [String(one.orderId), one.remaining]));
  for (const id of works ? new Set([...works.keys(), ...known.keys()]) : []) {
    if (known.get(id) === works?.get(id)) continue;
    faults.push(`Of order ${id}, ${works?.get(id)} shares are open, not ${known.get(id)}.`);
  }

  for (const [index, window] of computer.windows.entries()) {
    const shown = new Map(window.listPositions().map((one) => [one.symbol, one.position]));
    for (const symbol of new Set([...ledger.holdings.keys(), ...shown.keys()])) {
      const held = ledger.holdings.get(symbol)?.quantity ?? 0;
      expect(`In window ${index + 1}, the position in ${symbol}`, shown.get(symbol) ?? 0, held);
    }
    const open = trades.openOrders.map(describeOrder).sort().join();
    const listed = window.listOrders().map(describeOrder).sort().join();
    if (listed !== open)
      faults.push(`Window ${index + 1} lists the orders ${listed}, not ${open}.`);
  }
  return faults;
};

/** Without the day's first price, a broker can't know what the shares were worth at the close. */
const hasTradedUnpriced = ({ fills, computer, clock: { now } }: Evidence) =>
  fills.some(
    ({ symbol, time }) =>
      etDateOf(time) === etDateOf(now) && computer.broker.hasPriceAt?.(symbol, time) === false,
  );

/** What yesterday's trades had earned until the close. */
function findEarlierResult({ fills, market, clock: { now } }: Evidence): number {
  const earlier = fills.filter(({ time }) => etDateOf(time) !== etDateOf(now));
  const { realized, holdings } = keepLedger(0, earlier);
  return [...holdings].reduce(
    (sum, [symbol, { quantity, averagePrice }]) =>
      sum + quantity * (market.previousClose(symbol, now) - averagePrice),
    realized,
  );
}
