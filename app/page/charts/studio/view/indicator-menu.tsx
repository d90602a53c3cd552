/*
 * Shows a button with the number of indicators switched on, which opens a popover of checkboxes
 * built from the chart's indicator definitions. It keeps no flags of its own: a tick sends a new
 * set to onChange, and the box changes when that set comes back through the props.
 */
import { Activity, ChevronDown, ChevronUp } from 'lucide-react';
import { Badge, Button, Popover } from '../../../foundation/ui';
import { chartIndicatorDefinitions } from '../chart/indicator-definitions';
import type { IndicatorFlags } from '../types';

/**
 * The order here is the order in the popover. A definition whose group matches neither entry would
 * get no checkbox.
 */
const groups = [
  { group: 'overlay', heading: 'Overlays' },
  { group: 'oscillator', heading: 'Oscillators' },
];

interface IndicatorMenuProps {
  indicators: IndicatorFlags;
  /**
   * Receives the complete set of flags, not only the one that changed.
   */
  onChange: (indicators: IndicatorFlags) => void;
}

/** Unlike the kit's menu it stays open, so that several indicators can be switched in a row. */
export function IndicatorMenu({ indicators, onChange }: IndicatorMenuProps) {
  // Flags of true, false and true give 2. The badge is tested with a comparison because React
  // would print a bare 0.
  const activeCount = Object.values(indicators).filter(Boolean).length;
  return (
    <Popover
      label="Indicators"
      opener={(opener) => (
        <Button {...opener} icon={<Activity size={14} />}>
          <span className="flex items-center gap-1.5">
            Indicators
            {activeCount > 0 && <Badge tone="accent">{activeCount}</Badge>}
            {opener['aria-expanded'] ? <ChevronUp size={13} /> : <ChevronDown size={13} />}
          </span>
        </Button>
      )}
      className="min-w-52 divide-y divide-line-strong px-1"
    >
      {() =>
        groups.map(({ group, heading }) => (
          <div key={group} role="group" aria-label={heading} className="py-1">
            <p className="px-2.5 py-1 text-xs font-medium text-muted">{heading}</p>
            {chartIndicatorDefinitions
              .filter((indicator) => indicator.group === group)
              .map(({ key, label, color }) => (
                <label
                  key={key}
                  className="flex h-8 cursor-pointer items-center gap-2.5 rounded-xs px-2.5 hover:bg-white/7"
                >
                  <input
                    type="checkbox"
                    checked={indicators[key]}
                    onChange={(event) => onChange({ ...indicators, [key]: event.target.checked })}
                  />
                  <span className="h-0.5 w-4" style={{ background: `var(--color-${color})` }} />
                  {label}
                </label>
              ))}
          </div>
        ))
      }
    </Popover>
  );
}
