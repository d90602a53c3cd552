/*
 * Shows one labelled figure as a small tile, with an optional colour for the value and a note that
 * takes no space when it's empty.
 */
import { classNames } from '../../../foundation/ui';

interface FigureTileProps {
  label: string;
  value: string;
  color?: string;
  /** A small line under the value. */
  note?: string | null;
}

export function FigureTile({ label, value, color, note }: FigureTileProps) {
  return (
    <div className="flex flex-col items-start rounded-sm bg-raised px-3 py-2">
      <span className="text-xs text-muted">{label}</span>
      <span className={classNames('figure text-lg font-semibold', color)}>{value}</span>
      {note && <bdi className="text-xs text-muted">{note}</bdi>}
    </div>
  );
}
