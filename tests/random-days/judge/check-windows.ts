import type { BrokerOrder } from '../../../app/shared/broker-records';
import { etDateOf } from '../../../app/shared/market-time';
import type { Check, Evidence } from '.';
import { findEarlierResult } from './check-account';

/** Amounts are rounded to cents on the way, those of positions each. */
const TOLERANCE = 0.05;

const describeOrder = ({ orderId, action, remaining, symbol }: BrokerOrder) =>
  `${orderId} ${action} ${remaining} ${symbol}`;

/** Shares held since yesterday count from the last close, today's from their own prices. */
function findDayResult({ fills, market, clock: { now } }: Evidence, symbol: string): number {
  let value = 0;
  let held = 0;
  for (const fill of fills.filter((one) => one.symbol === symbol)) {
    const isToday = etDateOf(fill.time) === etDateOf(now);
    const shares = fill.side === 'buy' ? fill.quantity : -fill.quantity;
    value -= shares * (isToday ? fill.price : market.previousClose(symbol, now));
    held += shares;
  }
  return value + held * market.latestPrice(symbol, now);
}

/** What each window shows: positions, results and open orders, at the latest prices. */
export const checkWindows: Check = (evidence) => {
  const { ledger, entered, trades, computer, market, clock } = evidence;
  const faults: string[] = [];
  for (const [index, window] of computer.windows.entries()) {
    const expect = (what: string, shown: number | null | undefined, expected: number) => {
      if (shown != null && Math.abs(shown - expected) < TOLERANCE) return;
      faults.push(`Window ${index + 1} shows ${what} as ${shown}, not as ${expected.toFixed(2)}.`);
    };
    const cards = new Map(window.describePositions().map((card) => [card.symbol, card]));
    expect('the number of positions', cards.size, ledger.holdings.size);
    let openResult = 0;
    let value = ledger.cash;
    for (const [symbol, { quantity, averagePrice }] of ledger.holdings) {
      const card = cards.get(symbol);
      const price = market.latestPrice(symbol, clock.now);
      expect(`the price of ${symbol}`, card?.marketPrice, price);
      openResult += quantity * (price - averagePrice);
      value += quantity * price;
      expect(`the position in ${symbol}`, card?.quantity, quantity);
      expect(
        `the open result of ${symbol}`,
        card?.unrealizedPnL,
        quantity * (price - averagePrice),
      );
      if (entered.length > 0) continue;
      expect(`today's result of ${symbol}`, card?.dailyPnL, findDayResult(evidence, symbol));
    }
    const account = window.describeAccount();
    expect("the account's value", account?.netLiquidation, value);
    expect('the open result', account?.unrealizedPnL, openResult);
    const result = ledger.realized + openResult - findEarlierResult(evidence);
    if (entered.length === 0) expect('the result of the day', account?.dailyPnL, result);

    const open = trades.openOrders.map(describeOrder).sort().join();
    const listed = window.listOrders().map(describeOrder).sort().join();
    if (listed !== open)
      faults.push(`Window ${index + 1} lists the orders ${listed}, not ${open}.`);
  }
  return faults;
};
