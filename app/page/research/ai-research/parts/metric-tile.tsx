/*
 * Shows one labelled figure as a bordered tile and colours it by sign. The tile doesn't work out
 * the sign itself: it gets the finished text as `value` and the sign as `positive`, which
 * `isPositive` can derive from the raw number.
 */
import type { ReactNode } from 'react';
import { isFigure, type Figure } from '../../../foundation/format';
import { classNames } from '../../../foundation/ui';
import { Caption } from './tab-panel';

/** Zero counts as positive, and a missing number as neutral. */
export const isPositive = (value: Figure): boolean | undefined =>
  isFigure(value) ? value >= 0 : undefined;

/**
 * Undefined gives `false`, which adds no class, so a value without a known sign keeps the
 * inherited text colour.
 */
const signClass = (positive: boolean | undefined): string | false =>
  positive !== undefined && (positive ? 'text-gain' : 'text-loss');

interface MetricTileProps {
  label: string;
  value: string;
  sub?: ReactNode;
  /** Colours the value green or red. */
  positive?: boolean;
  highlighted?: boolean;
}

export function MetricTile({ label, value, sub, positive, highlighted }: MetricTileProps) {
  return (
    <div
      role="group"
      aria-label={label}
      className={classNames(
        'min-w-0 rounded-sm border bg-raised px-3 py-2.5 tabular-nums',
        highlighted ? 'border-gain/40' : 'border-line',
      )}
    >
      <Caption>{label}</Caption>
      <p className={classNames('mt-0.5 text-lg font-semibold', signClass(positive))}>{value}</p>
      {sub && <p className="text-sm text-muted">{sub}</p>}
    </div>
  );
}
