import { isRecord } from '../../../shared/value-readers';
import { readStored, writeStored } from '../../foundation/store';

/** A point on the chart that is valid for every bar size. */
export interface ChartPoint {
  /** Seconds since 1970. */
  time: number;
  price: number;
}

/** A drawing made by the user. */
export type ChartDrawing =
  | { kind: 'horizontal'; price: number }
  | { kind: 'trendline'; start: ChartPoint; end: ChartPoint }
  | { kind: 'note'; point: ChartPoint; text: string };

export const drawingsKey = 'chart_drawings_v1';

/** The chart has no room for more characters. Notes of earlier versions may be longer. */
export const MAX_NOTE = 34;

const isPoint = (value: unknown): value is ChartPoint =>
  isRecord(value) && Number.isFinite(value.time) && Number.isFinite(value.price);

/** Filters out damaged drawings, which would keep the chart from opening. */
function isDrawing(value: unknown): value is ChartDrawing {
  if (!isRecord(value)) return false;
  switch (value.kind) {
    case 'horizontal':
      return Number.isFinite(value.price);
    case 'trendline':
      return isPoint(value.start) && isPoint(value.end);
    case 'note':
      return isPoint(value.point) && typeof value.text === 'string';
    default:
      return false;
  }
}

/** The last session stays on the chart over a long weekend. */
const MAX_SHOWN_MS = 5 * 86_400_000;

/** Price levels stay until cleared; other drawings only while their time may be on the chart. */
function isStillShown(drawing: ChartDrawing): boolean {
  if (drawing.kind === 'horizontal') return true;
  const { time } = drawing.kind === 'note' ? drawing.point : drawing.end;
  return time * 1000 > Date.now() - MAX_SHOWN_MS;
}

/** The stored drawings by symbol. */
function readAll(): Record<string, unknown> {
  const stored = readStored(drawingsKey);
  return isRecord(stored) ? stored : {};
}

function readDrawings(stored: unknown): ChartDrawing[] {
  return Array.isArray(stored) ? stored.filter(isDrawing).filter(isStillShown) : [];
}

export const loadDrawings = (symbol: string): ChartDrawing[] => readDrawings(readAll()[symbol]);

/**
 * Applies the change to what is stored now, since another window may have drawn on the symbol too.
 */
export function changeStoredDrawings(
  symbol: string,
  change: (drawings: ChartDrawing[]) => ChartDrawing[],
): void {
  const { [symbol]: stored, ...others } = readAll();
  const changed = change(readDrawings(stored));
  writeStored(drawingsKey, changed.length > 0 ? { ...others, [symbol]: changed } : others);
}
