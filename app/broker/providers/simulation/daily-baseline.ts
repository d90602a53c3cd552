/** The price from which the result of the day is measured, for each position. */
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

/**
 * The baseline that a price of the market gives, or null when the present one stays. The first price
 * of a day sets it; the previous close is better, but not than the price of a trade of that day.
 */
export function followMarket(
  { dailyBaselineDate: presentDate, dailyBaselineSource: presentSource }: DailyBaseline,
  { price, previousClose, date }: { price: number; previousClose: number | null; date: string },
): DailyBaseline | null {
  // A bar of yesterday may come after midnight.
  if (presentDate !== null && presentDate > date) return null;
  if (presentDate === date) {
    const isFirm = presentSource === 'previous_close' || presentSource?.startsWith('trade_');
    if (previousClose === null || isFirm) return null;
  }
  return previousClose === null
    ? createBaseline(price, date, 'market')
    : createBaseline(previousClose, date, 'previous_close');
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
