import { ChevronDown, ChevronUp, Download, Play } from 'lucide-react';
import { Button } from '../../../foundation/ui';
import { canRunChartAction } from '../state/studio';
import type { StudioState } from '../types';
import type { StudioProps } from './props';

function actionLabel({ mode, loading, liveConfig }: StudioState): string {
  if (mode === 'historical') return loading ? 'Loading...' : 'Load Chart';
  if (loading) return 'Preparing Live Feed...';
  return liveConfig ? 'Reconnect Live' : 'Start Live';
}

/** Next to the title, since in a small window the toolbar would need a third row for them. */
export function ChartActions({ studio, state }: StudioProps) {
  const ExportChevron = state.exportPanelOpen ? ChevronUp : ChevronDown;
  return (
    <div className="col-start-2 row-start-1 flex gap-2">
      <Button
        tone="primary"
        icon={<Play size={13} />}
        disabled={!canRunChartAction(state)}
        onClick={() => void studio.runChartAction()}
      >
        {actionLabel(state)}
      </Button>
      {state.mode === 'historical' && (
        <Button
          icon={<Download size={14} />}
          aria-expanded={state.exportPanelOpen}
          disabled={state.bars.length === 0}
          onClick={() => studio.setControls({ exportPanelOpen: !state.exportPanelOpen })}
        >
          <span className="flex items-center gap-1.5">
            Export <ExportChevron size={13} />
          </span>
        </Button>
      )}
    </div>
  );
}
