import type { BrokerPosition } from '../../../shared/broker-records';
import { etDateOf } from '../../../shared/market-time';
import { isFigure, type Figure } from '../../foundation/format';
import { parseBrokerTime } from '../broker-time';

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

interface LivePrices {
  /** The live market price, which is newer than the broker's. */
  livePrice: Figure;
  previousClose: number | null;
  /** Prefers the broker's daily P&L to the change since the previous close. */
  usesBrokerDaily?: boolean;
  /** Epoch milliseconds. */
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

export function computePositionFigures(
  position: BrokerPosition,
  { livePrice, previousClose, usesBrokerDaily = false, now = Date.now() }: LivePrices,
): PositionFigures {
  if (position.instrument) return readOwnFigures(position);
  const { position: quantity, averageCost, openTime } = position;
  const price = known(livePrice) ?? known(position.marketPrice);
  const inPercent = (amount: number | null, paid: Figure) =>
    amount !== null && paid && quantity ? (amount / Math.abs(paid * quantity)) * 100 : null;

  const unrealized =
    price !== null && averageCost
      ? (price - averageCost) * quantity
      : known(position.unrealizedPnL);
  const sinceClose =
    price !== null && previousClose !== null ? (price - previousClose) * quantity : null;
  const fromClose = { amount: sinceClose, percent: inPercent(sinceClose, previousClose) };

  function readDaily(): Result {
    const openedToday = etDateOf(parseBrokerTime(openTime)) === etDateOf(now);
    const reported = known(position.dailyPnL);
    const usesReported = openedToday || (usesBrokerDaily && reported !== null);
    if (!usesReported && sinceClose !== null) return fromClose;
    const percent = known(position.dailyPnLPercent);
    if (reported !== null) {
      const amount = reported + gainSinceReport(position, price);
      const before = (known(position.marketPrice) ?? 0) * quantity - reported;
      const isMeasurable = percent !== null && before !== 0;
      return { amount, percent: isMeasurable ? (amount / Math.abs(before)) * 100 : percent };
    }
    const sinceOpen =
      openedToday && unrealized !== null ? unrealized + (known(position.realizedPnL) ?? 0) : null;
    const computed =
      sinceOpen === null
        ? fromClose
        : { amount: sinceOpen, percent: inPercent(sinceOpen, averageCost) };
    return { amount: computed.amount, percent: percent ?? computed.percent };
  }

  return {
    marketValue: price === null ? known(position.marketValue) : price * quantity,
    unrealized: { amount: unrealized, percent: inPercent(unrealized, averageCost) ?? 0 },
    daily: readDaily(),
  };
}
