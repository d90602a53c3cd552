/*
 * Holds two optional rows of time fields under the header, one that limits what is loaded and one
 * that limits what is exported. Each returns null when it doesn't apply, so the shell can render
 * both unconditionally. Edits go straight to setControls, and the fields show what comes back in
 * the state.
 */
import { Download } from 'lucide-react';
import { Button, TextField } from '../../../foundation/ui';
import { minuteOf } from '../insight/session-stats';
import { exportBarsCsv } from '../state/csv-export';
import { isSecondsBarSize } from '../state/date-range';
import type { StudioProps } from './props';

const rowClasses =
  'flex flex-wrap items-center gap-x-4 gap-y-2 border-b border-line bg-card px-4 py-2';

interface TimeFieldProps {
  label: string;
  /**
   * A step of 1 lets the browser's time field take seconds; with 60 it works in whole minutes.
   */
  stepSeconds: number;
  value: string;
  onChange: (time: string) => void;
}

function TimeField({ stepSeconds, ...field }: TimeFieldProps) {
  return (
    <TextField
      {...field}
      type="time"
      step={stepSeconds}
      className="flex-row! items-center whitespace-nowrap"
    />
  );
}

/** The time window to load on each day, for seconds bars outside regular hours. */
export function SecondsWindowRow({ studio: { setControls }, state }: StudioProps) {
  // Tests the bar size selected in the controls, not the loaded one, because the window applies to
  // the next load.
  if (state.mode !== 'historical' || state.rthOnly || !isSecondsBarSize(state.barSize)) return null;
  return (
    <div className={rowClasses}>
      <span className="text-sm font-semibold">Time window</span>
      <TimeField
        label="Start (ET)"
        stepSeconds={1}
        value={state.secondsWindowStart}
        onChange={(secondsWindowStart) => setControls({ secondsWindowStart })}
      />
      <TimeField
        label="End (ET)"
        stepSeconds={1}
        value={state.secondsWindowEnd}
        onChange={(secondsWindowEnd) => setControls({ secondsWindowEnd })}
      />
    </div>
  );
}

export function ExportPanel({ studio: { setControls }, state }: StudioProps) {
  // In live mode there is no Export button to close it with.
  if (!state.exportPanelOpen || state.mode !== 'historical') return null;
  // Both are undefined when no bars are loaded, which leaves the fields blank and disables the
  // download. An export time that was never set shows the minute of the first or last bar. One the
  // user has cleared is an empty string, which ?? keeps, so the field stays blank instead of
  // filling itself in again.
  const [first, last] = [state.bars[0], state.bars.at(-1)];
  return (
    <div className={rowClasses}>
      <TimeField
        label="Start Time (ET)"
        stepSeconds={60}
        value={state.exportStartTime ?? (first ? minuteOf(first) : '')}
        onChange={(exportStartTime) => setControls({ exportStartTime })}
      />
      <TimeField
        label="End Time (ET)"
        stepSeconds={60}
        value={state.exportEndTime ?? (last ? minuteOf(last) : '')}
        onChange={(exportEndTime) => setControls({ exportEndTime })}
      />
      <p className="min-w-48 flex-1 text-xs text-muted">
        Leave blank to export full range. Times are Eastern Time based on the data timestamps.
      </p>
      <Button icon={<Download size={14} />} disabled={!first} onClick={() => exportBarsCsv(state)}>
        Download CSV
      </Button>
    </div>
  );
}
