/*
 * Draws the controls that choose what the chart loads and how it looks. It keeps no state: values
 * come from the state prop, and each change goes to setControls as a patch with a single field.
 * The mode decides which controls appear, with dates and trading hours for historical data and a
 * window length for live. Loading is started from here only by Enter in the symbol field.
 */
import { ChartArea, ChartCandlestick, ChartLine } from 'lucide-react';
import { Button, IconButton, SelectField, TextField } from '../../../foundation/ui';
import { chartBarSizeGroups, liveWindows } from '../config';
import { isSpanAllowed } from '../state/date-range';
import type { StudioState } from '../types';
import { DateInput } from './date-input';
import { IndicatorMenu } from './indicator-menu';
import type { StudioProps } from './props';

/**
 * The constant assertion keeps each mode a literal type, so it can be passed to setControls as it
 * is. Only Historical brings its own pressed colours; Live uses the button's.
 */
const modes = [
  {
    mode: 'historical',
    label: 'Historical',
    className: 'aria-pressed:bg-info/12! aria-pressed:text-info!',
  },
  { mode: 'realtime', label: 'Live', className: undefined },
] as const;

const chartTypeOptions = [
  { chartType: 'candle', label: 'Candle', Glyph: ChartCandlestick },
  { chartType: 'mountain', label: 'Mountain', Glyph: ChartArea },
  { chartType: 'line', label: 'Line', Glyph: ChartLine },
] as const;

const segmentsClasses =
  'flex h-8 items-center gap-0.5 rounded-sm border border-line-strong px-[3px]';

/**
 * Only the label is shortened: "5 mins" shows as "5 min" and "30 secs" as "30 sec", while the
 * value keeps its full form for the state. Sizes that isSpanAllowed refuses for the current state
 * stay listed but can't be chosen, so the options must be rebuilt whenever the state changes.
 */
function barSizeOptions(state: StudioState) {
  return chartBarSizeGroups.map(({ label, values }) => ({
    label,
    options: values.map((value) => ({
      value,
      label: value.replace(/(sec|min)s$/, '$1'),
      disabled: !isSpanAllowed(state, value),
    })),
  }));
}

/**
 * End takes the current start as its minimum, so an end typed before it is raised to the start
 * date. Start is given only today as a limit.
 */
function RangeFields({ studio: { setControls }, state }: StudioProps) {
  return (
    <>
      <DateInput
        label="Start"
        value={state.startDate}
        max={state.today}
        onChange={(startDate) => setControls({ startDate })}
      />
      <DateInput
        label="End"
        value={state.endDate}
        min={state.startDate}
        max={state.today}
        onChange={(endDate) => setControls({ endDate })}
      />
      <label className="flex h-8 cursor-pointer items-center gap-1.5 rounded-sm border border-line-strong px-2 text-sm font-medium text-soft has-checked:border-accent/30 has-checked:bg-accent/12 has-checked:text-accent">
        <input
          type="checkbox"
          checked={state.rthOnly}
          onChange={(event) => setControls({ rthOnly: event.target.checked })}
        />
        RTH
      </label>
    </>
  );
}

export function Toolbar({ studio, state }: StudioProps) {
  // Called detached from the studio here and in the rows above, so setControls must not rely on
  // "this".
  const { setControls } = studio;
  const isLive = state.mode === 'realtime';
  // Symbols are put in capitals on each keystroke, so "nvda" is stored as NVDA before Enter can
  // run the chart action. The action's promise is deliberately not awaited in the key handler.
  return (
    <div className="col-span-2 flex flex-wrap items-center gap-2">
      <div role="group" aria-label="Mode" className={segmentsClasses}>
        {modes.map(({ mode, label, className }) => (
          <Button
            key={mode}
            tone="quiet"
            size="small"
            aria-pressed={mode === state.mode}
            className={className}
            onClick={() => setControls({ mode })}
          >
            {label}
          </Button>
        ))}
      </div>
      <TextField
        label="Symbol"
        labelHidden
        placeholder="Symbol"
        spellCheck={false}
        className="w-24"
        value={state.symbol}
        onChange={(text) => setControls({ symbol: text.toUpperCase() })}
        onKeyDown={({ key }) => key === 'Enter' && void studio.runChartAction()}
      />
      {!isLive && <RangeFields studio={studio} state={state} />}
      <SelectField
        label="Bar size"
        labelHidden
        className="w-24"
        options={barSizeOptions(state)}
        value={state.barSize}
        onChange={(barSize) => setControls({ barSize })}
      />
      <div role="group" aria-label="Chart type" className={segmentsClasses}>
        {chartTypeOptions.map(({ chartType, label, Glyph }) => (
          <IconButton
            key={chartType}
            label={label}
            size="small"
            aria-pressed={chartType === state.chartType}
            onClick={() => setControls({ chartType })}
          >
            <Glyph size={15} />
          </IconButton>
        ))}
      </div>
      <IndicatorMenu
        indicators={state.indicators}
        onChange={(indicators) => setControls({ indicators })}
      />
      {isLive && (
        <SelectField
          label="Live window"
          labelHidden
          className="w-24"
          options={liveWindows}
          value={state.liveDuration}
          onChange={(liveDuration) => setControls({ liveDuration })}
        />
      )}
    </div>
  );
}
