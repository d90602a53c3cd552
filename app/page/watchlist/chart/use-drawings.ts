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

/** The user's drawings on a symbol's chart, and the state of the drawing tools. */
export function useDrawings(symbol: string) {
  const [tool, setTool] = useState<DrawingTool | null>(null);
  const [drawings, setDrawings] = useState(() => loadDrawings(symbol));
  const [trendlineStart, setTrendlineStart] = useState<ChartPoint | null>(null);
  /** Where the note that is being written goes. */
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
    chooseTool: (chosen: DrawingTool | null): void => {
      setTool(chosen);
      setTrendlineStart(null);
    },
    /** Draws with the selected tool. */
    press: (point: ChartPoint): void => {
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
    /** Adds the note. Without a text, cancels it. */
    writeNote: (text: string | null): void => {
      if (notePoint && text) add({ kind: 'note', point: notePoint, text });
      else setNotePoint(null);
    },
    clear: (): void => {
      setTool(null);
      change(() => []);
    },
  };
}
