import type { BacktestReply } from '../../../shared/python-strategies';
import { toEpochSeconds } from '../../../shared/value-readers';

/** Times are whole seconds since 1970, ascending. */
export interface EquityCurve {
  startValue: number;
  points: { time: number; value: number }[];
  markers: TradeMarker[];
}

interface TradeMarker {
  time: number;
  isGain: boolean;
  text: string;
  /** Without its sign. */
  amount: number;
}

/** Room that an amount takes, in pixels. */
const LABEL_WIDTH = 48;

/** Returns the markers whose amounts fit beside each other, the largest amounts first. */
export function chooseLabels(
  markers: TradeMarker[],
  toX: (time: number) => number | null,
): Set<TradeMarker> {
  const chosen = new Map<TradeMarker, number>();
  for (const marker of markers.toSorted((first, second) => second.amount - first.amount)) {
    const x = toX(marker.time);
    if (x === null || [...chosen.values()].some((other) => Math.abs(x - other) < LABEL_WIDTH)) {
      continue;
    }
    chosen.set(marker, x);
  }
  return new Set(chosen.keys());
}

function keepFirst<Item>(items: Item[], keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set();
  return items.filter((item) => !seen.has(keyOf(item)) && seen.add(keyOf(item)));
}

/** The account's value after each closed trade. Null without one. */
export function buildBacktestEquityCurve(
  { summary, trades = [], range }: Partial<BacktestReply>,
  defaultNotional: number,
): EquityCurve | null {
  const closed = trades
    .filter(({ entryDate, exitDate }) => entryDate && exitDate)
    .sort((first, second) => Date.parse(first.exitDate) - Date.parse(second.exitDate));
  if (!closed[0]) return null;

  const startValue = summary?.positionNotional || defaultNotional;
  let value = startValue;
  const points = [
    { time: toEpochSeconds(range?.start || closed[0].entryDate), value },
    ...closed.map(({ exitDate, pnl }) => ({
      time: toEpochSeconds(exitDate),
      value: (value += pnl),
    })),
  ];
  const markers = closed.map(({ exitDate, pnl }) => ({
    time: toEpochSeconds(exitDate),
    isGain: pnl >= 0,
    text: `${pnl >= 0 ? '+' : ''}$${pnl.toFixed(0)}`,
    amount: Math.abs(pnl),
  }));
  return {
    startValue,
    // The chart takes one point per second.
    points: keepFirst(points, ({ time }) => time),
    markers: keepFirst(markers, ({ time, text }) => `${time} ${text}`),
  };
}
