import { useState } from 'react';
import type { DrawingTool } from '../../trading';
import { loadDrawings, saveDrawings, type ChartDrawing, type ChartPoint } from './drawings';

interface UserDrawings {
  tool: DrawingTool | null;
  drawings: ChartDrawing[];
  trendlineStart: ChartPoint | null;
  /** Where the note goes whose text is being written. */
  notePoint: ChartPoint | null;
  chooseTool: (tool: DrawingTool | null) => void;
  /** Draws with the chosen tool. */
  press: (point: ChartPoint) => void;
  /** Without a text there is no note. */
  writeNote: (text: string | null) => void;
  clear: () => void;
}

/** What the user draws on a symbol's chart, and is about to draw. */
export function useDrawings(symbol: string): UserDrawings {
  const [tool, setTool] = useState<DrawingTool | null>(null);
  const [drawings, setDrawings] = useState(() => loadDrawings(symbol));
  const [trendlineStart, setTrendlineStart] = useState<ChartPoint | null>(null);
  const [notePoint, setNotePoint] = useState<ChartPoint | null>(null);

  function change(changed: ChartDrawing[]): void {
    setDrawings(changed);
    saveDrawings(symbol, changed);
    setTrendlineStart(null);
    setNotePoint(null);
  }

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
        change([...drawings, { kind: 'horizontal', price: point.price }]);
      } else if (tool === 'note') {
        setNotePoint(point);
      } else if (trendlineStart) {
        change([...drawings, { kind: 'trendline', start: trendlineStart, end: point }]);
      } else {
        setTrendlineStart(point);
      }
    },
    writeNote(text) {
      if (notePoint && text) change([...drawings, { kind: 'note', point: notePoint, text }]);
      else setNotePoint(null);
    },
    clear() {
      setTool(null);
      change([]);
    },
  };
}
