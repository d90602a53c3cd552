/*
 * Draws one tile per capital flow group, with its direction, average change, relative volume and a
 * bar for its strength. CapitalFlowPanel lays out the groups in the given order, and FlowGroup
 * decides for each whether there are figures to show or only the symbols it is waiting for.
 */
import { ArrowDownRight, ArrowRight, ArrowUpRight, Info } from 'lucide-react';
import type { CapitalFlowGroup } from '../../../../shared/market-overview';
import { classNames, Panel } from '../../../foundation/ui';
import { formatChange } from '../figures';
import { flowDirectionLabel, useMarketTexts } from '../texts/localize';

/**
 * The colour is set as text colour, and the bar picks it up through bg-current. The neutral arrow
 * points along the line of text, so it is turned around in right-to-left layouts.
 */
const directionLooks = {
  inflow: { color: 'text-gain', icon: <ArrowUpRight size={14} /> },
  outflow: { color: 'text-loss', icon: <ArrowDownRight size={14} /> },
  neutral: { color: 'text-muted', icon: <ArrowRight size={14} className="rtl:rotate-180" /> },
};

function FlowGroup({ group }: { group: CapitalFlowGroup }) {
  const { strings, label, language } = useMarketTexts();
  const { direction, sampleSize, avgChangePct, avgVolumeRatio, flowScore } = group;
  const { color, icon } = directionLooks[direction];
  // Also narrows avgChangePct to a number for formatChange below. Without data, the tile names the
  // group's instruments instead, but its arrow and colour still follow the direction.
  const hasData = sampleSize > 0 && avgChangePct !== null && flowScore !== null;
  // The volume can be missing while the rest is known, so it has its own fallback. A ratio of 1.5
  // reads "1.50x RVOL".
  const volume =
    avgVolumeRatio === null ? strings.rvolUnavailable : `${avgVolumeRatio.toFixed(2)}x RVOL`;
  // The bar's width takes strength as a fraction from 0 to 1: 0.42 gives 42%. Nothing here limits
  // it.
  return (
    <li className="min-w-0">
      <p className="flex items-center justify-between gap-1 font-medium">
        <span className="truncate">{label(group.label)}</span>
        <span aria-hidden className={color}>
          {icon}
        </span>
      </p>
      <p className="flex flex-wrap items-baseline gap-x-2 text-xs">
        <span className={color}>
          {hasData ? flowDirectionLabel(direction, language) : strings.waitingForEtfData}
        </span>
        <span className="figure text-muted">
          {hasData
            ? `${formatChange(avgChangePct)} · ${volume}`
            : group.instruments.map(({ symbol }) => symbol).join(', ')}
        </span>
      </p>
      <div className={classNames('mt-2 h-1 rounded-full bg-current/15', color)}>
        <div
          className="h-full rounded-full bg-current"
          style={{ width: `${Math.round(group.strength * 100)}%` }}
        />
      </div>
    </li>
  );
}

export function CapitalFlowPanel({ items }: { items: CapitalFlowGroup[] }) {
  const { strings, label } = useMarketTexts();
  const hint = (
    <span
      role="img"
      aria-label={strings.tooltipEtfFlow}
      title={strings.tooltipEtfFlow}
      className="p-2 text-muted"
    >
      <Info size={14} />
    </span>
  );
  return (
    <Panel title={label('Capital Flow')} note={label('ETF flow proxy')} actions={hint}>
      <ul className="grid grid-cols-2 gap-x-5 gap-y-4 @xl:grid-cols-4 @5xl:grid-cols-7">
        {items.map((group) => (
          <FlowGroup key={group.key} group={group} />
        ))}
      </ul>
    </Panel>
  );
}
