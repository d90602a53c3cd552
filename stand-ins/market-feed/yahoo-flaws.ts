/** Errors of the real chart service, on fixed days. */
import { weekdayOf } from '../../app/shared/calendar-dates';
import type { Instrument } from './instruments';
import { roundPrice, type PriceBar } from './minute-trades';

const WEDNESDAY = 3;

/** Data missing on the second Wednesday of each month: its prices, or the whole row. */
const lostDays = new Map<string, 'prices' | 'row'>([
  ['SPY', 'prices'],
  ['QQQ', 'prices'],
  ['MU', 'row'],
]);

export function findLoss({ symbol }: Instrument, date: string): 'prices' | 'row' | undefined {
  const day = Number(date.slice(8));
  const isSecondWednesday = weekdayOf(date) === WEDNESDAY && day > 7 && day <= 14;
  return isSecondWednesday ? lostDays.get(symbol) : undefined;
}

/** The first premarket bar may contain a price that was never traded, without volume. */
export function addFalsePrint({ symbol }: Instrument, bar: PriceBar): PriceBar {
  return symbol === 'MU' ? { ...bar, low: roundPrice(bar.low * 0.85), volume: 0 } : bar;
}
