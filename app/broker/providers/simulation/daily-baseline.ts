/** The price from which each position's daily P&L is measured. */
import { tickOf } from '../../../shared/price-decimals';
import { removeFloatError } from '../../../shared/numbers';

type BaselineSource =
  'previous_close' | 'market' | 'trade_open' | 'trade_add' | 'trade_flip' | 'import_mark';

/** All three are null until a price of any day is known. */
export interface DailyBaseline {
  dailyBaselinePrice: number | null;
  dailyBaselineDate: string | null;
  dailyBaselineSource: BaselineSource | null;
}

export const noBaseline: DailyBaseline = {
  dailyBaselinePrice: null,
  dailyBaselineDate: null,
  dailyBaselineSource: null,
};

export function createBaseline(price: number, date: string, source: BaselineSource): DailyBaseline {
  return {
    dailyBaselinePrice: removeFloatError(price),
    dailyBaselineDate: date,
    dailyBaselineSource: source,
  };
}

/** Streams repeat the same close with different floating-point digits. */
const isOtherPrice = (price: number, present: number | null) =>
  present === null || Math.abs(price - present) > tickOf(present) / 2;

/**
 * Returns the baseline after a market price, or null if it doesn't change. The first price of a day
 * sets it. A previous close replaces that price, but not the price of a trade of the same day. In
 * the morning, a stream may still send the close of the day before.
 */
export function followMarket(
  { dailyBaselinePrice, dailyBaselineDate, dailyBaselineSource }: DailyBaseline,
  { price, previousClose, date }: { price: number; previousClose: number | null; date: string },
): DailyBaseline | null {
  // Yesterday's last bar may arrive after midnight.
  if (dailyBaselineDate !== null && dailyBaselineDate > date) return null;
  if (dailyBaselineDate === date) {
    if (previousClose === null || dailyBaselineSource?.startsWith('trade_')) return null;
    const isKnown = dailyBaselineSource === 'previous_close';
    if (isKnown && !isOtherPrice(previousClose, dailyBaselinePrice)) return null;
  }
  return previousClose === null
    ? createBaseline(price, date, 'market')
    : createBaseline(previousClose, date, 'previous_close');
}

/**
 * Begins the day of a position that has no price of that day yet, as at weekends: gains up to the
 * last price belong to an earlier day.
 */
export function beginDay<Position extends DailyBaseline>(
  position: Position,
  lastPrice: number | null,
  date: string,
): Position {
  const { dailyBaselineDate } = position;
  return lastPrice !== null && dailyBaselineDate !== null && dailyBaselineDate < date
    ? { ...position, ...createBaseline(lastPrice, date, 'market') }
    : position;
}

/** Returns the baseline after an addition, whose shares are measured from their own price. */
export function followAddition(
  { dailyBaselinePrice, dailyBaselineDate }: DailyBaseline,
  held: number,
  added: { quantity: number; price: number; date: string },
): DailyBaseline {
  const { quantity, price, date } = added;
  if (held === 0) return createBaseline(price, date, 'trade_open');
  const isOfToday = dailyBaselinePrice !== null && dailyBaselineDate === date;
  const before = Math.abs(held);
  const mean = isOfToday
    ? (before * dailyBaselinePrice + quantity * price) / (before + quantity)
    : price;
  return createBaseline(mean, date, 'trade_add');
}
