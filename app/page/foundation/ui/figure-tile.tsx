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

/** A labelled figure. */
export function FigureTile({ label, value, color, children }: FigureTileProps) {
  return (
    <div className="flex min-w-0 flex-col items-start rounded-sm bg-white/3 px-3 py-2">
      <span className="text-xs text-muted">{label}</span>
      <span className={classNames('figure text-lg font-semibold', color)}>{value}</span>
      {children && <bdi className="text-xs text-muted">{children}</bdi>}
    </div>
  );
}
