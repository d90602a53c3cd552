import type { BrokerExecution, BrokerPosition } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import { isSameSymbol } from '../../../shared/symbols';
import { isFigure, type Figure } from '../../foundation/format';

/** An amount, and its percentage of the invested money; null if unknown. */
export interface Result {
  amount: number | null;
  percent: number | null;
}

export interface PositionFigures {
  marketValue: number | null;
  unrealized: Result;
  daily: Result;
}

interface DaySources {
  /** The live market price, which is newer than the broker's. */
  livePrice: Figure;
  /** The last close before today. */
  previousClose: number | null;
  /** The account's fills, of today at least; null while unknown. */
  fills: readonly BrokerExecution[] | null;
  /** Milliseconds since 1970. */
  now?: number;
}

const known = (figure: Figure): number | null => (isFigure(figure) ? figure : null);

/** The broker's figures date from its own price. Returns the position's gain since then. */
export function gainSinceReport(
  { position: quantity, marketPrice, instrument }: BrokerPosition,
  livePrice: Figure,
): number {
  if (instrument) return 0;
  return isFigure(livePrice) && isFigure(marketPrice) ? (livePrice - marketPrice) * quantity : 0;
}

/** Only the broker knows the multiplier and currency of what isn't a US share. */
function readOwnFigures({ marketValue, unrealizedPnL, dailyPnL }: BrokerPosition) {
  const measure = (figure: Figure): Result => {
    const amount = known(figure);
    const before = amount === null || !isFigure(marketValue) ? 0 : marketValue - amount;
    return { amount, percent: before === 0 ? null : ((amount ?? 0) / Math.abs(before)) * 100 };
  };
  return {
    marketValue: known(marketValue),
    unrealized: measure(unrealizedPnL),
    daily: measure(dailyPnL),
  };
}

/** Absorbs the floating-point error of fractional shares. */
const wholeShares = (quantity: number) => (Math.abs(quantity) < 1e-6 ? 0 : quantity);

/**
 * Returns today's profit or loss: shares held since yesterday count from the previous close, and
 * today's purchases and sales from their own prices. Null if one of these is unknown.
 */
function computeDaily(
  { symbol, position: quantity, enteredAt }: BrokerPosition,
  price: number | null,
  { previousClose, fills, now = Date.now() }: DaySources,
): Result | null {
  if (price === null || !fills) return null;
  // Interactive Brokers lists those since midnight in its own time zone.
  const own = fills
    .filter(
      (fill) =>
        !fill.instrument &&
        isSameSymbol(fill.symbol, symbol) &&
        etDateOf(fill.execTime) === etDateOf(now) &&
        !(enteredAt && Date.parse(fill.execTime) <= Date.parse(enteredAt)),
    )
    .toSorted((first, next) => Date.parse(first.execTime) - Date.parse(next.execTime));
  let [bought, spent] = [0, 0];
  const spentByThen = [0];
  for (const { action, quantity: shares, price: paid } of own) {
    const signed = action === 'BUY' ? shares : -shares;
    bought += signed;
    spent += signed * paid;
    spentByThen.push(spent);
  }
  const heldAtStart = wholeShares(quantity - bought);
  if (heldAtStart !== 0 && previousClose === null) return null;
  const valueAtStart = heldAtStart * (previousClose ?? 0);
  const amount = price * quantity - valueAtStart - spent;
  // The most that was invested today: what is left may be a few of many shares.
  const invested = Math.max(...spentByThen.map((money) => Math.abs(valueAtStart + money)));
  return { amount, percent: invested === 0 ? null : (amount / invested) * 100 };
}

export function computePositionFigures(
  position: BrokerPosition,
  sources: DaySources,
): PositionFigures {
  if (position.instrument) return readOwnFigures(position);
  const { position: quantity, averageCost } = position;
  const price = known(sources.livePrice) ?? known(position.marketPrice);
  const unrealized =
    price !== null && averageCost
      ? (price - averageCost) * quantity
      : known(position.unrealizedPnL);
  const paid = Math.abs((averageCost ?? 0) * quantity);
  return {
    marketValue: price === null ? known(position.marketValue) : price * quantity,
    unrealized: {
      amount: unrealized,
      percent: unrealized === null || paid === 0 ? 0 : (unrealized / paid) * 100,
    },
    daily: computeDaily(position, price, sources) ?? {
      amount: known(position.dailyPnL),
      percent: known(position.dailyPnLPercent),
    },
  };
}
