import { etDateOf, etToInstant } from '../../../app/shared/market-time';
import { isCryptoPair } from '../../../app/shared/symbols';
import { TICK_MS } from '../market/market';
import type { ShownAccount, ShownPosition } from '../page/screen/types';
import type { Check, Evidence } from '.';
import { findHolding, gainOf } from './ledger';
import { couldRead } from './moments';
import { NEWS_MS } from './references';

/** Amounts are rounded to cents on the way, those of positions and fills each. */
const TOLERANCE = 0.05;
const FILL_TOLERANCE = 0.005;

/** From a pair's first price of a day until the one at midnight has been looked up. */
const PAIR_START_MS = 10_000;

/** By these, unseen fills are dated. */
const BAR_MS = 300_000;

interface Shown {
  by: string;
  positions: readonly ShownPosition[];
  account: ShownAccount | null;
  isLive: boolean;
}

/** Positions, cash and results: as the server returns them, and at the latest prices in each window. */
export const checkFigures: Check = (evidence) => {
  const { account, computer } = evidence;
  const positions = account.positions.map((one) => ({
    ...one,
    quantity: one.position,
    marketPrice: computer.broker.findPrice(one.symbol) ?? NaN,
    dailyPnL: null,
  }));
  const windows = computer.windows.map((window, index) => ({
    by: `window ${index + 1}`,
    positions: window.describePositions(),
    account: window.describeAccount(),
    isLive: true,
  }));
  return [{ by: 'the server', positions, account, isLive: false }, ...windows].flatMap((shown) =>
    checkShown(evidence, shown),
  );
};

function checkShown(evidence: Evidence, { by, positions, account, isLive }: Shown): string[] {
  const { ledger, fills, market, clock } = evidence;
  const { broker } = evidence.account;
  const faults: string[] = [];
  const tolerance = TOLERANCE + fills.length * FILL_TOLERANCE;
  const expect = (
    what: string,
    found: number | null | undefined,
    ...expected: (number | null)[]
  ) => {
    const isRight = (figure: number | null) =>
      found === figure ||
      // Without a price, there is nothing to compare.
      Number.isNaN(figure) ||
      Math.abs((found ?? NaN) - (figure ?? NaN)) < tolerance;
    const figures = expected.map((figure) => figure?.toFixed(2) ?? 'unknown').join(' or ');
    if (!expected.some(isRight)) faults.push(`For ${by}, ${what} is ${found}, not ${figures}.`);
  };

  const priceOf = (symbol: string) =>
    positions.find((one) => one.symbol === symbol)?.marketPrice ?? 0;
  const isClear = isDayClear(evidence);
  let openResult = 0;
  let value = ledger.cash;
  for (const [symbol, holding] of ledger.holdings) {
    const { quantity, averagePrice } = holding;
    const position = positions.find((one) => one.symbol === symbol);
    const price = priceOf(symbol);
    const gain = gainOf(holding, price);
    openResult += gain ?? 0;
    value += quantity * price;
    expect(`the position in ${symbol}`, position?.quantity, quantity);
    expect(`the average price of ${symbol}`, position?.averageCost, averagePrice || null);
    expect(`the open result of ${symbol}`, position?.unrealizedPnL, gain);
    // A window that was offline at the last trade shows an older price until the symbol trades again.
    if (isLive && market.isTrading(symbol, clock.now))
      expect(`the price of ${symbol}`, price, market.latestPrice(symbol, clock.now));
    if (isLive && isClear)
      expect(`today's result of ${symbol}`, position?.dailyPnL, sumDay(evidence, price, symbol));
  }
  expect('the number of positions', positions.length, ledger.holdings.size);
  expect('the cash', account?.cashBalance, ledger.cash);
  // Alpaca has no such figure.
  if (broker !== 'alpaca') expect('the realized result', account?.realizedPnL, ledger.realized);
  expect('the open result', account?.unrealizedPnL, openResult);
  expect("the account's value", account?.netLiquidation, value);
  if (!isClear) return faults;
  const fees = fills
    .filter(({ time }) => etDateOf(time) === etDateOf(clock.now))
    .reduce((sum, { fee = 0 }) => sum + fee, 0);
  const traded = [...new Set(fills.map(({ symbol }) => symbol))];
  const result = traded.reduce(
    (sum, symbol) => sum + sumDay(evidence, priceOf(symbol), symbol),
    -fees,
  );
  // Interactive Brokers reports at its own prices. In a window, the last change of each may be missing, or count twice.
  const reported = traded.reduce(
    (sums, symbol) => {
      const sumAt = (time: number) => sumDay(evidence, market.latestPrice(symbol, time), symbol);
      const [latest, before] = [sumAt(clock.now), sumAt(clock.now - TICK_MS)];
      return sums.flatMap((sum) => [latest, before, 2 * latest - before].map((one) => sum + one));
    },
    broker === 'ib' ? [-fees] : [],
  );
  expect('the result of the day', account?.dailyPnL, result, ...reported);
  return faults;
}

/** Shares held since yesterday count from the last close, today's from their own prices. */
function sumDay({ fills, market, clock: { now } }: Evidence, price: number, symbol: string) {
  return fills
    .filter((fill) => fill.symbol === symbol)
    .reduce((sum, { time, side, quantity, price: paid }) => {
      const from = etDateOf(time) === etDateOf(now) ? paid : market.previousClose(symbol, now);
      return sum + (price - from) * (side === 'buy' ? quantity : -quantity);
    }, 0);
}

/**
 * Whether the result of the day can be told: no position was entered by hand, the price from which the
 * day counts had arrived before the first trade, and the app knew the terms of what has filled before.
 */
function isDayClear(evidence: Evidence): boolean {
  const { entered, fills, market, computer, clock } = evidence;
  const today = etDateOf(clock.now)!;
  const midnight = etToInstant(today)!;
  // A server that ends at midnight looks the price up after its next start, at any time.
  const pairDelay = computer.breaks.some((at) => at >= midnight && at - midnight < PAIR_START_MS)
    ? Infinity
    : PAIR_START_MS;
  const delayOf = (symbol: string) =>
    isCryptoPair(symbol) && findHolding(symbol, midnight - 1, evidence) ? pairDelay : 0;
  // The day of a fill that is in no list is estimated: from the last terms that the app has read, and the bars since.
  const isOfLastBar = (time: number) => {
    const start = Math.floor(time / BAR_MS) * BAR_MS;
    return couldRead(evidence, start, start) && !couldRead(evidence, time, time + NEWS_MS);
  };
  const isChangedUnseen = (id: string) =>
    computer.person.edits.some(
      ({ orderId, at }) => orderId === id && !computer.wasOpen(at, at + NEWS_MS),
    );
  return (
    entered.length === 0 &&
    [undefined, 'late'].includes(market.findFeedFault(midnight)) &&
    fills.every(({ symbol, time, orderId }) => {
      if (time < midnight) return !isChangedUnseen(orderId) && !isOfLastBar(time);
      const knownAt = time - delayOf(symbol);
      return knownAt >= midnight && computer.broker.hasPriceAt?.(symbol, knownAt) !== false;
    })
  );
}
