import type { MarketBar } from '../../../shared/market-bars';

type Bars = readonly MarketBar[];

interface BarDrawing {
  /** `isNew` when they begin elsewhere than those before: another symbol, another day. */
  drawAll: (bars: Bars, isNew: boolean) => void;
  /** Draws from the last bar that was drawn on: that one may have changed. */
  drawFrom: (bars: Bars, index: number) => void;
}

/**
 * Takes one list of bars after the other. Live lists share all their older bars with the one before,
 * so that only the newest has to be drawn.
 */
export function followBars({ drawAll, drawFrom }: BarDrawing): (bars: Bars) => void {
  let drawn: Bars = [];

  function isContinuedBy(bars: Bars): boolean {
    const last = drawn.length - 1;
    return (
      last >= 0 &&
      drawn[last]?.date === bars[last]?.date &&
      drawn.every((bar, index) => index === last || bar === bars[index])
    );
  }

  return (bars) => {
    if (isContinuedBy(bars)) drawFrom(bars, drawn.length - 1);
    else drawAll(bars, drawn[0]?.date !== bars[0]?.date);
    drawn = bars;
  };
}
