/*
 * Renders one figure as a small tile, with the label above the larger value and any extra content
 * below.
 */
import type { ReactNode } from 'react';
import { classNames, toneText, type Tone } from '../../foundation/ui';

interface FigureTileProps {
  label: string;
  value: string;
  /**
   * Colours the value alone, not the label. Without it, no colour class is added.
   */
  tone?: Tone;
  /** A line under the value. */
  children?: ReactNode;
}

/** A labelled figure. */
export function FigureTile({ label, value, tone, children }: FigureTileProps) {
  return (
    <div className="flex min-w-0 flex-col items-start rounded-sm bg-white/3 px-3 py-2">
      <span className="text-xs text-muted">{label}</span>
      <span className={classNames('figure text-lg font-semibold', tone && toneText[tone])}>
        {value}
      </span>
      {children}
    </div>
  );
}
