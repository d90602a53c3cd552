import { etDateOf } from '../../../shared/market-time';
import { isRecord } from '../../../shared/value-readers';
import { readStored, writeStored } from '../../foundation/storage';
import { currentTradingDate } from '../market-day';

/** A place on a chart that holds in every bar size. */
export interface ChartPoint {
  /** Seconds since 1970. */
  time: number;
  price: number;
}

/** What the user has drawn. */
export type ChartDrawing =
  | { kind: 'horizontal'; price: number }
  | { kind: 'trendline'; start: ChartPoint; end: ChartPoint }
  | { kind: 'note'; point: ChartPoint; text: string };

const storageKey = 'chart_drawings_v1';

type StoredDrawings = Record<string, ChartDrawing[]>;

function readAll(): StoredDrawings {
  const stored = readStored(storageKey);
  return isRecord(stored) ? (stored as StoredDrawings) : {};
}

/** A level holds until it is cleared, everything else as long as its day is on the chart. */
function isStillShown(drawing: ChartDrawing, symbol: string): boolean {
  if (drawing.kind === 'horizontal') return true;
  const { time } = drawing.kind === 'note' ? drawing.point : drawing.end;
  return etDateOf(time * 1000)! >= currentTradingDate(symbol);
}

export function loadDrawings(symbol: string): ChartDrawing[] {
  return (readAll()[symbol] ?? []).filter((drawing) => isStillShown(drawing, symbol));
}

export function saveDrawings(symbol: string, drawings: ChartDrawing[]): void {
  const stored = readAll();
  if (drawings.length > 0) stored[symbol] = drawings;
  else delete stored[symbol];
  writeStored(storageKey, stored);
}
