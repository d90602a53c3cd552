/*
 * Shows a labelled figure in a small tile, marked up as a description list: the label is the term,
 * and the value and the optional line are its descriptions. The line is isolated, so its text
 * direction doesn't affect what surrounds it.
 */
import type { ReactNode } from 'react';
import { classNames } from './class-names';

interface FigureTileProps {
  label: string;
  value: ReactNode;
  /** The value's text colour, as a class. */
  color?: string | undefined;
  /** A small line under the value. */
  children?: ReactNode;
}

export function FigureTile({ label, value, color, children }: FigureTileProps) {
  return (
    <dl className="flex min-w-0 flex-col items-start rounded-sm bg-white/3 px-3 py-2">
      <dt className="text-xs text-muted">{label}</dt>
      <dd className={classNames('figure text-lg font-semibold', color)}>{value}</dd>
      {children && (
        <dd className="text-xs text-muted">
          <bdi>{children}</bdi>
        </dd>
      )}
    </dl>
  );
}
