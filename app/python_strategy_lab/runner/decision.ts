/** Reads a strategy's decision, which `helper_lib/strategy_lab/decisions.py` has checked. */
import type { MarketBar } from '../../shared/market-bars';
import { readRecord, readText, toFiniteNumberOrNull } from '../../shared/value-readers';
import { round } from '../numbers';
import type { RunnerPosition } from '../types';
import type { StrategyDecision } from './types';

const DEFAULT_NOTIONAL = 10_000;
const ACTIVITY_DECISION_DETAIL_MAX = 360;
const MAX_DEBUG_ENTRIES = 14;

/** The bar that an entry belongs to: the one that the decision names, else the latest. */
export function resolveDecisionSignalBar(decision: StrategyDecision, bars: MarketBar[]) {
  // The snake-case key wins whenever it is present, even with null.
  const read = (key: string, alias: string) => decision[key in decision ? key : alias];
  const namedDate = readText(read('signal_bar_date', 'signalBarDate'));
  const bar = bars.find(({ date }) => date === namedDate) ?? bars.at(-1)!;
  return {
    date: namedDate || bar.date,
    price: toFiniteNumberOrNull(read('signal_price', 'signalPrice')) ?? bar.close,
    isNamed: namedDate !== '',
  };
}

/** Whole shares, at least one; 0 without a usable price. */
export function quantityFor(params: Record<string, unknown>, price: number): number {
  const notional =
    toFiniteNumberOrNull(params['position_notional']) ||
    toFiniteNumberOrNull(params['initial_capital']) ||
    DEFAULT_NOTIONAL;
  return price > 0 ? Math.max(1, Math.floor(notional / price)) : 0;
}

/** A key that is present replaces the position's level, even with null. */
export function withDecisionLevels(
  position: RunnerPosition,
  decision: StrategyDecision,
): RunnerPosition {
  const level = (key: 'stop_loss' | 'take_profit') =>
    key in decision ? toFiniteNumberOrNull(decision[key]) : position[key];
  return { ...position, stop_loss: level('stop_loss'), take_profit: level('take_profit') };
}

function activityValue(value: unknown): string {
  if (typeof value === 'string') return value.trim().replace(/\s+/g, ' ');
  return JSON.stringify(typeof value === 'number' ? round(value, 4) : value);
}

/** The reason and debug values, to append to a log line. Empty without any. */
export function decisionActivityDetail({ reason, debug }: StrategyDecision): string {
  const values = Object.entries(readRecord(debug))
    .slice(0, MAX_DEBUG_ENTRIES)
    .map(([key, value]) => `${key}=${activityValue(value)}`);
  const detail = [typeof reason === 'string' ? activityValue(reason) : '', values.join(' ')]
    .filter(Boolean)
    .join(' · ');
  return detail && ` · ${detail.slice(0, ACTIVITY_DECISION_DETAIL_MAX)}`;
}
