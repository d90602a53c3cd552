/** Python strategies as people have them written. */
import fc from 'fast-check';
import { percents, type ValuesOf } from '../variants';

/** The details of a strategy that decides on bars of one of these sizes. */
export const labStrategyDetails = (...barSizes: string[]) => ({
  barSize: fc.constantFrom(...barSizes),
  /** Enters when the last bars have moved by this much, up or down. Signals come often. */
  bars: fc.integer({ min: 1, max: 4 }),
  movePercent: fc.constantFrom<number>(0, 0.1),
  direction: fc.constantFrom('long', 'short'),
  stopPercent: fc.option(percents(0.2, 2)),
  targetPercent: fc.option(percents(0.2, 2)),
  maxBarsHeld: fc.integer({ min: 1, max: 20 }),
});

type LabStrategyPlan = ValuesOf<ReturnType<typeof labStrategyDetails>>;

/**
 * Reads only bars from `since` on, so that it sees the same ones live and in a backtest. It asks for its
 * exit on a single bar, and logs its bar, and what it is told about its position.
 */
export function writeLabStrategy(plan: LabStrategyPlan, since: number): string {
  const { direction, bars, movePercent, stopPercent, targetPercent, maxBarsHeld } = plan;
  const sign = direction === 'long' ? 1 : -1;
  const level = (percent: number | null, side: number) =>
    percent === null ? 'None' : `price * ${1 + (sign * side * percent) / 100}`;
  return `
def evaluate(bars, position, params):
    held = position["quantity"] * (-1 if position["side"] == "short" else 1)
    return {**(decide(bars, position) or {"action": "hold"}), "debug": {"held": held, "bar": bars[-1]["date"]}}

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
