import { useEffect, useState } from 'react';
import { subscribeOtherWindows } from '../../foundation/store';
import type { DrawingTool } from '../../trading';
import {
  changeStoredDrawings,
  drawingsKey,
  loadDrawings,
  type ChartDrawing,
  type ChartPoint,
} from './drawings';

interface UserDrawings {
  tool: DrawingTool | null;
  drawings: ChartDrawing[];
  trendlineStart: ChartPoint | null;
  /** Where the note that is being written goes. */
  notePoint: ChartPoint | null;
  chooseTool: (tool: DrawingTool | null) => void;
  /** Draws with the selected tool. */
  press: (point: ChartPoint) => void;
  /** Adds the note. Without a text, cancels it. */
  writeNote: (text: string | null) => void;
  clear: () => void;
}

/** The user's drawings on a symbol's chart, and the state of the drawing tools. */
export function useDrawings(symbol: string): UserDrawings {
  const [tool, setTool] = useState<DrawingTool | null>(null);
  const [drawings, setDrawings] = useState(() => loadDrawings(symbol));
  const [trendlineStart, setTrendlineStart] = useState<ChartPoint | null>(null);
  const [notePoint, setNotePoint] = useState<ChartPoint | null>(null);

  useEffect(
    () => subscribeOtherWindows(drawingsKey, () => setDrawings(loadDrawings(symbol))),
    [symbol],
  );

  function change(update: (drawings: ChartDrawing[]) => ChartDrawing[]): void {
    // If storage is unavailable, the drawing at least stays on the chart.
    setDrawings(update);
    changeStoredDrawings(symbol, update);
    setTrendlineStart(null);
    setNotePoint(null);
  }
  const add = (drawing: ChartDrawing) => change((known) => [...known, drawing]);

  return {
    tool,
    drawings,
    trendlineStart,
    notePoint,
    chooseTool(chosen) {
      setTool(chosen);
      setTrendlineStart(null);
    },
    press(point) {
      if (tool === 'horizontal') {
        add({ kind: 'horizontal', price: point.price });
      } else if (tool === 'note') {
        setNotePoint(point);
      } else if (trendlineStart) {
        add({ kind: 'trendline', start: trendlineStart, end: point });
      } else {
        setTrendlineStart(point);
      }
    },
    writeNote(text) {
      if (notePoint && text) add({ kind: 'note', point: notePoint, text });
      else setNotePoint(null);
    },
    clear() {
      setTool(null);
      change(() => []);
    },
  };
}
