/** Days of the strategy lab: one Python strategy, deployed some days before. */
import fc from 'fast-check';
import { etToInstant } from '../../../app/shared/market-time';
import type { PriceMove } from '../market/market';
import { percents } from '../variants';

export interface LabStrategyPlan {
  symbol: string;
  barSize: string;
  /** Enters when the last bars have moved by this much, up or down. */
  bars: number;
  movePercent: number;
  direction: 'long' | 'short';
  stopPercent: number | null;
  targetPercent: number | null;
  maxBarsHeld: number;
}

/** Of dates, or of times in Eastern Time. */
type Span = readonly [from: string, to: string];

export interface LabPlan extends Omit<LabStrategyPlan, 'symbol'> {
  seed: number;
  market: { symbol: string; days: Span; hours: Span };
  /** Minutes after the first day's midnight, and percentages. */
  moves: { minute: number; percent: number }[];
}

const shareDays: Span[] = [
  ['2026-12-28', '2026-12-28'],
  // A half day, a holiday, a weekend and the Monday after them.
  ['2026-12-24', '2026-12-28'],
  ['2026-11-27', '2026-11-27'],
  // New York's clocks have changed since the deployment.
  ['2026-11-02', '2026-11-02'],
];

const pairDays: Span[] = [
  ['2026-12-26', '2026-12-27'],
  // New York's clocks change in the second night.
  ['2026-10-31', '2026-11-01'],
  ['2027-03-13', '2027-03-14'],
];

const session: Span = ['09:30', '16:00'];
const partsOfSession: Span[] = [
  ['10:00', '15:30'],
  ['09:45', '12:10'],
];

/** What people trade, and the hours in which they let strategies run on it. */
const markets: [symbol: string, days: Span[], hours: Span[]][] = [
  ['ACME', shareDays, [session, session, ...partsOfSession]],
  // Trades before and after the regular session, too.
  ['AAPL', shareDays, [session, session, ['08:00', '17:30']]],
  ['BTC-USD', pairDays, [...partsOfSession, ['22:00', '02:30']]],
];

/** The details of a strategy that decides on bars of one of these sizes. */
export const labStrategyDetails = (...barSizes: string[]) => ({
  barSize: fc.constantFrom(...barSizes),
  bars: fc.integer({ min: 1, max: 4 }),
  // Signals come often.
  movePercent: fc.constantFrom(0, 0.1),
  direction: fc.constantFrom<LabStrategyPlan['direction']>('long', 'short'),
  stopPercent: fc.option(percents(0.2, 2)),
  targetPercent: fc.option(percents(0.2, 2)),
  maxBarsHeld: fc.integer({ min: 1, max: 20 }),
});

const plans = fc.record<LabPlan>({
  seed: fc.noShrink(fc.nat()),
  market: fc.oneof(
    ...markets.map(([symbol, days, hours]) =>
      fc.record({
        symbol: fc.constant(symbol),
        days: fc.constantFrom(...days),
        hours: fc.constantFrom(...hours),
      }),
    ),
  ),
  ...labStrategyDetails('5 mins', '15 mins', '30 mins', '1 hour'),
  movePercent: percents(0, 1),
  moves: fc.array(
    fc.record({
      minute: fc.integer({ min: 6 * 60, max: 24 * 60 }),
      percent: percents(-4, 4),
    }),
    { maxLength: 4 },
  ),
});

// Numbers would often be at their ends.
export const labPlans = fc.noBias(plans);

export const toPriceMoves = ({ market, moves }: LabPlan): PriceMove[] =>
  moves.map(({ minute, percent }) => ({
    symbol: market.symbol,
    at: etToInstant(market.days[0])! + minute * 60_000,
    percent,
  }));

/**
 * Reads only bars from `since` on, so that it sees the same ones live and in a backtest. It asks for its
 * exit on a single bar, and logs what it is told about its position.
 */
export function writeLabStrategy(plan: Omit<LabStrategyPlan, 'symbol'>, since: number): string {
  const { direction, bars, movePercent, stopPercent, targetPercent, maxBarsHeld } = plan;
  const sign = direction === 'long' ? 1 : -1;
  const level = (percent: number | null, side: number) =>
    percent === null ? 'None' : `price * ${1 + (sign * side * percent) / 100}`;
  return `
def evaluate(bars, position, params):
    held = position["quantity"] * (-1 if position["side"] == "short" else 1)
    return {**(decide(bars, position) or {"action": "hold"}), "debug": {"held": held}}

def decide(bars, position):
    if position["side"] != "flat":
        return {"action": "exit"} if position["bars_held"] == ${maxBarsHeld} else None
    recent = bars[-1 - ${bars}:]
    if len(recent) <= ${bars} or recent[0]["date"] < "${new Date(since).toISOString()}":
        return None
    price = recent[-1]["close"]
    move = (price / recent[0]["close"] - 1) * 100 * ${sign}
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
