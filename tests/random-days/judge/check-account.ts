import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import { isCryptoPair } from '../../../app/shared/symbols';
import type { Check, Evidence } from '.';
import { findHolding, gainOf, keepLedger } from './ledger';

/** Amounts are rounded to cents on the way. */
const TOLERANCE = 0.02;

/** From a pair's first price of a day until the one at midnight has been looked up. */
const PAIR_START_MS = 5_000;

/** Positions, cash, results and open orders, as the server returns them. */
export const checkAccount: Check = (evidence) => {
  const { ledger, orders, account, trades, computer } = evidence;
  const faults: string[] = [];
  const expect = (
    what: string,
    found: number | null | undefined,
    expected: number | null,
    tolerance = TOLERANCE,
  ) => {
    // Without a price, there is nothing to compare.
    if (Number.isNaN(expected) || found === expected) return;
    if (found != null && expected !== null && Math.abs(found - expected) < tolerance) return;
    faults.push(`${what} is ${found}, but the fills make it ${expected?.toFixed(2)}.`);
  };

  const listed = new Map(account.positions.map((position) => [position.symbol, position]));
  let openResult = 0;
  let value = ledger.cash;
  for (const [symbol, holding] of ledger.holdings) {
    const { quantity, averagePrice } = holding;
    const position = listed.get(symbol);
    const price = computer.broker.findPrice(symbol) ?? NaN;
    const gain = gainOf(holding, price);
    openResult += gain ?? 0;
    value += quantity * price;
    expect(`The position in ${symbol}`, position?.position ?? 0, quantity);
    expect(`The average price of ${symbol}`, position?.averageCost, averagePrice || null);
    expect(`The open result of ${symbol}`, position?.unrealizedPnL, gain);
  }
  const result = ledger.realized + openResult;
  // The result of each fill is rounded, too.
  const sumTolerance = TOLERANCE + evidence.fills.length * 0.005;
  expect('The number of positions', listed.size, ledger.holdings.size);
  expect('The cash', account.cashBalance, ledger.cash);
  // Alpaca has no such figure.
  if (account.broker !== 'alpaca') {
    expect('The realized result', account.realizedPnL, ledger.realized, sumTolerance);
  }
  expect('The open result', account.unrealizedPnL, openResult);
  expect("The account's value", account.netLiquidation, value);
  if (isDayClear(evidence)) {
    const daily = result - findEarlierResult(evidence);
    expect('The result of the day', account.dailyPnL, daily, sumTolerance);
  }

  const works = new Map(
    orders.filter(({ isOpen }) => isOpen).map((one) => [one.id, one.quantity - one.filled]),
  );
  // How many shares an order for an amount will buy isn't known before.
  const known = new Map(
    trades.openOrders.map(({ orderId, notional, remaining }) => {
      const id = String(orderId);
      return [id, notional ? works.get(id) : remaining];
    }),
  );
  for (const id of new Set([...works.keys(), ...known.keys()])) {
    if (Math.abs((known.get(id) ?? 0) - (works.get(id) ?? 0)) < TOLERANCE) continue;
    faults.push(`Of order ${id}, ${works.get(id)} shares are open, not ${known.get(id)}.`);
  }

  return faults;
};

/**
 * Whether the result of the day can be told: no position was entered by hand, and the price from which
 * the day counts had arrived before the first trade.
 */
export function isDayClear(evidence: Evidence): boolean {
  const { entered, fills, market, computer, clock } = evidence;
  const today = etDateOf(clock.now)!;
  const midnight = etToInstant(today)!;
  const delayOf = (symbol: string) =>
    isCryptoPair(symbol) && findHolding(symbol, midnight, evidence) ? PAIR_START_MS : 0;
  return (
    entered.length === 0 &&
    !market.findFeedFault(midnight)?.isMissing &&
    fills.every(({ symbol, time }) => {
      if (time < midnight) return true;
      const knownAt = time - delayOf(symbol);
      return knownAt >= midnight && computer.broker.hasPriceAt?.(symbol, knownAt) !== false;
    })
  );
}

/** What yesterday's trades had earned until the close. */
export function findEarlierResult({ fills, market, clock: { now } }: Evidence): number {
  const earlier = fills.filter(({ time }) => etDateOf(time) !== etDateOf(now));
  const { realized, holdings } = keepLedger(0, earlier);
  return [...holdings].reduce(
    (sum, [symbol, { quantity, averagePrice }]) =>
      sum + quantity * (market.previousClose(symbol, now) - averagePrice),
    realized,
  );
}
