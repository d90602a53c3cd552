import type { MarketBar } from '../../../shared/market-bars';
import { continuesBars } from '../../foundation/charts';

type Bars = readonly MarketBar[];

interface BarDrawing {
  /** `isNew` if the first bar differs from before: another symbol, or another day. */
  drawAll: (bars: Bars, isNew: boolean) => void;
  /** Draws from the last bar drawn so far, which may have changed. */
  drawFrom: (bars: Bars, index: number) => void;
}

/**
 * Returns a function that draws successive lists of bars. A live list shares its older bars with
 * the previous one, so that only the newest bars are drawn again.
 */
export function followBars({ drawAll, drawFrom }: BarDrawing): (bars: Bars) => void {
  let drawn: Bars = [];
  return (bars) => {
    if (continuesBars(drawn, bars)) drawFrom(bars, drawn.length - 1);
    else drawAll(bars, drawn[0]?.date !== bars[0]?.date);
    drawn = bars;
  };
}
