import { isRecord } from '../../../shared/value-readers';
import { readStored, writeStored } from '../../foundation/store';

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

/** A last session stays on the chart over a long weekend. */
const MAX_SHOWN_MS = 5 * 86_400_000;

/** A level holds until it is cleared, everything else as long as its time may be on the chart. */
function isStillShown(drawing: ChartDrawing): boolean {
  if (drawing.kind === 'horizontal') return true;
  const { time } = drawing.kind === 'note' ? drawing.point : drawing.end;
  return time * 1000 > Date.now() - MAX_SHOWN_MS;
}

export function loadDrawings(symbol: string): ChartDrawing[] {
  return (readAll()[symbol] ?? []).filter(isStillShown);
}

export function saveDrawings(symbol: string, drawings: ChartDrawing[]): void {
  const stored = readAll();
  if (drawings.length > 0) stored[symbol] = drawings;
  else delete stored[symbol];
  writeStored(storageKey, stored);
}
