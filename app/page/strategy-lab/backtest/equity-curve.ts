import type { BacktestReply } from '../../../shared/python-strategies';
import { toEpochSeconds } from '../../../shared/value-readers';
import { formatMoney } from '../../foundation/format';

/** Times are whole epoch seconds, ascending. */
export interface EquityCurve {
  startValue: number;
  points: { time: number; value: number }[];
  markers: TradeMarker[];
}

interface TradeMarker {
  time: number;
  isGain: boolean;
  text: string;
}

/** The width reserved for an amount, in pixels. */
const LABEL_WIDTH = 48;

/** Returns the text of each marker, empty where it would overlap its neighbours. */
export function labelMarkers(
  markers: TradeMarker[],
  toX: (time: number) => number | null,
): string[] {
  const places = markers.map(({ time }) => toX(time) ?? NaN);
  const hasRoom = (place: number, neighbour = Infinity) =>
    Math.abs(place - neighbour) >= LABEL_WIDTH;
  return markers.map(({ text }, index) => {
    const place = places[index]!;
    return hasRoom(place, places[index - 1]) && hasRoom(place, places[index + 1]) ? text : '';
  });
}

function keepFirst<Item>(items: Item[], keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set();
  return items.filter((item) => !seen.has(keyOf(item)) && seen.add(keyOf(item)));
}

/** The account's value after each closed trade. Null if there is none. */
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
    text: formatMoney(pnl, true, 0),
  }));
  return {
    startValue,
    // The chart takes one point per second.
    points: keepFirst(points, ({ time }) => time),
    markers: keepFirst(markers, ({ time, text }) => `${time} ${text}`),
  };
}
