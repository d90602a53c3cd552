/** The price from which the result of the day is measured, for each position. */
import { tickOf } from '../../../shared/price-decimals';
import { withoutTrace } from './figures';

type BaselineSource =
  'previous_close' | 'market' | 'trade_open' | 'trade_add' | 'trade_flip' | 'import_mark';

/** All three are null as long as no price of any day is known. */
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
    dailyBaselinePrice: withoutTrace(price),
    dailyBaselineDate: date,
    dailyBaselineSource: source,
  };
}

/** Streams repeat a close with other last digits. */
const isOtherPrice = (price: number, present: number | null) =>
  present === null || Math.abs(price - present) > tickOf(present) / 2;

/**
 * The baseline that a price of the market gives, or null when the present one stays. The first price
 * of a day sets it; the previous close is better, but not than the price of a trade of that day. In
 * the morning a stream may still tell the close before last.
 */
export function followMarket(
  {
    dailyBaselinePrice: presentPrice,
    dailyBaselineDate: presentDate,
    dailyBaselineSource: presentSource,
  }: DailyBaseline,
  { price, previousClose, date }: { price: number; previousClose: number | null; date: string },
): DailyBaseline | null {
  // A bar of yesterday may come after midnight.
  if (presentDate !== null && presentDate > date) return null;
  if (presentDate === date) {
    if (previousClose === null || presentSource?.startsWith('trade_')) return null;
    const isKnown = presentSource === 'previous_close';
    if (isKnown && !isOtherPrice(previousClose, presentPrice)) return null;
  }
  return previousClose === null
    ? createBaseline(price, date, 'market')
    : createBaseline(previousClose, date, 'previous_close');
}

/**
 * Corrects a stored position in whose account the day began at midnight UTC: a baseline of an evening
 * in New York has the date of the next day, which would then keep it.
 */
export function correctBaselineDate<Position extends DailyBaseline>(
  position: Position,
  savedOn: string,
): Position {
  const { dailyBaselineDate } = position;
  return dailyBaselineDate !== null && dailyBaselineDate > savedOn
    ? { ...position, dailyBaselineDate: savedOn }
    : position;
}

/**
 * Prepares a position for a trade before the first price of the day: what it gained until its last
 * price belongs to an earlier day.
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

/** The baseline of a position that grows: what is added counts from its own price. */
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
