/** Days of the strategy lab: one Python strategy, deployed the evening before. */
import fc from 'fast-check';
import type { PriceMove } from '../market/market';

export interface LabStrategyPlan {
  barSize: string;
  /** Enters when the last bars have moved by this much, up or down. */
  bars: number;
  movePercent: number;
  direction: 'long' | 'short';
  stopPercent: number | null;
  targetPercent: number | null;
  /** Exits after so many bars. */
  maxBarsHeld: number;
}

export interface LabPlan extends LabStrategyPlan {
  seed: number;
  /** The evening of the deployment, and the days until the last close. */
  period: (typeof periods)[number];
  /** Minutes after the deployment, and percentages. */
  moves: { minute: number; percent: number }[];
}

const periods = [
  { evening: '2026-12-27', firstDay: '2026-12-28', lastDay: '2026-12-28' },
  // A half day, a holiday, a weekend and the Monday after them.
  { evening: '2026-12-23', firstDay: '2026-12-24', lastDay: '2026-12-28' },
  { evening: '2026-11-26', firstDay: '2026-11-27', lastDay: '2026-11-27' },
  // New York's clocks change in the night before.
  { evening: '2026-10-30', firstDay: '2026-11-02', lastDay: '2026-11-02' },
] as const;

const tenths = (min: number, max: number) =>
  fc.integer({ min: min * 10, max: max * 10 }).map((value) => value / 10);

/** The details of a strategy that decides on bars of one of these sizes. */
export const labStrategyDetails = (...barSizes: string[]) => ({
  barSize: fc.constantFrom(...barSizes),
  bars: fc.integer({ min: 1, max: 4 }),
  movePercent: tenths(0, 1),
  direction: fc.constantFrom<LabStrategyPlan['direction']>('long', 'short'),
  stopPercent: fc.option(tenths(0.2, 2)),
  targetPercent: fc.option(tenths(0.2, 2)),
  maxBarsHeld: fc.integer({ min: 1, max: 20 }),
});

export const labPlans: fc.Arbitrary<LabPlan> = fc.record({
  seed: fc.noShrink(fc.nat()),
  period: fc.constantFrom(...periods),
  ...labStrategyDetails('5 mins', '15 mins', '30 mins', '1 hour'),
  moves: fc.array(
    fc.record({
      minute: fc.integer({ min: 12 * 60, max: 24 * 60 }),
      percent: tenths(-4, 4),
    }),
    { maxLength: 4 },
  ),
});

export const LAB_SYMBOL = 'ACME';

export const toPriceMoves = ({ moves }: LabPlan, startTime: number): PriceMove[] =>
  moves.map(({ minute, percent }) => ({
    symbol: LAB_SYMBOL,
    at: startTime + minute * 60_000,
    percent,
  }));

/** Reads only the day's own bars, so that it sees the same ones live and in a backtest. */
export function writeLabStrategy(plan: LabStrategyPlan): string {
  const { direction, bars, movePercent, stopPercent, targetPercent, maxBarsHeld } = plan;
  const sign = direction === 'long' ? 1 : -1;
  const level = (percent: number | null, side: number) =>
    percent === null ? 'None' : `price * ${1 + (sign * side * percent) / 100}`;
  return `
from itertools import takewhile

def evaluate(bars, position, params):
    # Backwards, since there are thousands.
    day = bars[-1]["date"][:10]
    today = list(takewhile(lambda bar: bar["date"][:10] == day, reversed(bars)))[::-1]
    if position["side"] != "flat":
        return {"action": "exit"} if position["bars_held"] >= ${maxBarsHeld} else None
    if len(today) <= ${bars}:
        return None
    price = today[-1]["close"]
    move = (price / today[-1 - ${bars}]["close"] - 1) * 100 * ${sign}
    if move <= ${movePercent}:
        return None
    decision = {"action": "enter_${direction}"}
    stop, target = ${level(stopPercent, -1)}, ${level(targetPercent, 1)}
    if stop is not None:
        decision["stop_loss"] = stop
    if target is not None:
        decision["take_profit"] = target
    return decision
`;
}
