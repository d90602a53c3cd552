/*
 * Arranges the studio's title, toolbar, rows, chart and insight panel around one store. The state
 * read here goes down to every child as a prop, and those that also change it receive the studio.
 * Hovering takes a separate path: the canvas reports a bar index, which is held here and handed to
 * the legend.
 */
import { useState } from 'react';
import { useStore } from '../../../foundation/store';
import { InsightPanel } from '../insight/insight-panel';
import type { Studio } from '../state/studio';
import { ChartActions } from './chart-actions';
import { ChartCanvas } from './chart-canvas';
import { ChartMessages } from './chart-messages';
import { LegendRow } from './legend-row';
import { StudioTitle } from './studio-title';
import { ExportPanel, SecondsWindowRow } from './time-rows';
import { Toolbar } from './toolbar';

export function FullScreenChartShell({ studio }: { studio: Studio }) {
  const state = useStore(studio.store);
  // Canvas and legend are siblings, so their shared index lives in the parent. Null means that no
  // bar is hovered.
  const [hoveredIndex, setHoveredIndex] = useState<number | null>(null);
  return (
    // The studio's texts are English in every language.
    <div lang="en" dir="ltr" className="flex h-full flex-col">
      <header className="grid grid-cols-[1fr_auto] items-center gap-x-6 gap-y-2.5 border-b border-line bg-card px-4 py-3">
        <StudioTitle state={state} />
        <Toolbar studio={studio} state={state} />
        <ChartActions studio={studio} state={state} />
      </header>
      <SecondsWindowRow studio={studio} state={state} />
      <LegendRow state={state} index={hoveredIndex} />
      <ExportPanel studio={studio} state={state} />
      <div className="flex min-h-0 flex-1 flex-col lg:flex-row">
        <div className="relative isolate min-h-50 min-w-0 flex-1">
          <ChartCanvas state={state} onHover={setHoveredIndex} />
          <ChartMessages state={state} />
        </div>
        <InsightPanel api={studio.api} state={state} />
      </div>
    </div>
  );
}
