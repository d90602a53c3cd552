import type { ReactNode } from 'react';
import { classNames } from '../../foundation/ui';

interface CardFigureProps {
  title: string;
  /** Spans both columns of the card. */
  wide?: boolean;
  children: ReactNode;
}

/** A labelled figure on a card. Uses only spans, since a card may be a button. */
export function CardFigure({ title, wide = false, children }: CardFigureProps) {
  return (
    <span className={classNames('min-w-0', wide && 'col-span-2')}>
      <span className="block truncate text-xs text-muted">{title}</span>
      <span className="figure block truncate">{children}</span>
    </span>
  );
}
