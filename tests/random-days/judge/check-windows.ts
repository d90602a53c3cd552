import type { BrokerOrder } from '../../../app/shared/broker-records';
import { etDateOf } from '../../../app/shared/market-time';
import { TICK_MS } from '../market/market';
import type { DayWindow } from '../page';
import type { Check, Evidence } from '.';
import { findEarlierResult, isDayClear } from './check-account';
import { gainOf } from './ledger';

/** Amounts are rounded to cents on the way, those of positions each. */
const TOLERANCE = 0.05;

const describeOrder = ({ orderId, action, remaining, symbol }: BrokerOrder) =>
  `${orderId} ${action} ${remaining} ${symbol}`;

/** Shares held since yesterday count from the last close, today's from their own prices. */
function findDayResult(
  { fills, market, clock: { now } }: Evidence,
  symbol: string,
  price: number,
): number {
  let value = 0;
  let held = 0;
  for (const fill of fills.filter((one) => one.symbol === symbol)) {
    const isToday = etDateOf(fill.time) === etDateOf(now);
    const shares = fill.side === 'buy' ? fill.quantity : -fill.quantity;
    value -= shares * (isToday ? fill.price : market.previousClose(symbol, now));
    held += shares;
  }
  return value + held * price;
}

/** Notes a fault unless the window shows one of the expected figures. */
type Expect = (
  what: string,
  shown: number | null | undefined,
  ...expected: (number | null)[]
) => void;

/** What each window shows: positions, results and open orders, at the latest prices. */
export const checkWindows: Check = (evidence) =>
  evidence.computer.windows.flatMap((window, index) => {
    const faults: string[] = [];
    const expect: Expect = (what, shown, ...expected) => {
      const isNear = (figure: number | null) =>
        shown === figure || Math.abs((shown ?? NaN) - (figure ?? NaN)) < TOLERANCE;
      if (expected.some(isNear)) return;
      const figures = expected.map((figure) => figure?.toFixed(2) ?? 'unknown').join(' or ');
      faults.push(`Window ${index + 1} shows ${what} as ${shown}, not as ${figures}.`);
    };
    checkPositions(evidence, window, expect);
    checkTotals(evidence, window, expect);
    const open = evidence.trades.openOrders.map(describeOrder).sort().join();
    const listed = window.listOrders().map(describeOrder).sort().join();
    if (listed !== open)
      faults.push(`Window ${index + 1} lists the orders ${listed}, not ${open}.`);
    return faults;
  });

function checkPositions(evidence: Evidence, window: DayWindow, expect: Expect): void {
  const { ledger, market, clock } = evidence;
  const cards = new Map(window.describePositions().map((card) => [card.symbol, card]));
  expect('the number of positions', cards.size, ledger.holdings.size);
  for (const [symbol, holding] of ledger.holdings) {
    const card = cards.get(symbol);
    const price = card?.marketPrice ?? NaN;
    // A window that was offline at the last trade shows an older one until the symbol trades again.
    if (market.isTrading(symbol, clock.now))
      expect(`the price of ${symbol}`, price, market.latestPrice(symbol, clock.now));
    expect(`the position in ${symbol}`, card?.quantity, holding.quantity);
    expect(`the open result of ${symbol}`, card?.unrealizedPnL, gainOf(holding, price));
    if (isDayClear(evidence))
      expect(`today's result of ${symbol}`, card?.dailyPnL, findDayResult(evidence, symbol, price));
  }
}

function checkTotals(evidence: Evidence, window: DayWindow, expect: Expect): void {
  const {
    account: { broker },
    ledger,
    market,
    clock,
  } = evidence;
  const sumResults = (priceOf: (symbol: string) => number) =>
    [...ledger.holdings].reduce(
      (sum, [symbol, holding]) => sum + (gainOf(holding, priceOf(symbol)) ?? 0),
      0,
    );
  const prices = new Map(window.describePositions().map((one) => [one.symbol, one.marketPrice]));
  const shownPriceOf = (symbol: string) => prices.get(symbol) ?? NaN;
  const shown = sumResults(shownPriceOf);
  const value = [...ledger.holdings].reduce(
    (sum, [symbol, { quantity }]) => sum + quantity * shownPriceOf(symbol),
    ledger.cash,
  );
  const account = window.describeAccount();
  expect("the account's value", account?.netLiquidation, value);
  expect('the open result', account?.unrealizedPnL, shown);
  if (!isDayClear(evidence)) return;
  const before = ledger.realized - findEarlierResult(evidence);
  // Interactive Brokers has its own prices, and is asked as often as they change.
  const reported = [clock.now, clock.now - TICK_MS].map((time) =>
    sumResults((symbol) => market.latestPrice(symbol, time)),
  );
  const results = broker === 'ib' ? [shown, ...reported] : [shown];
  expect('the result of the day', account?.dailyPnL, ...results.map((result) => before + result));
}
