import type { ReactNode } from 'react';

/** A titled figure of a card. Spans only, since a card may be a button. */
export function CardFigure({ title, children }: { title: string; children: ReactNode }) {
  return (
    <span className="min-w-0">
      <span className="block truncate text-xs text-muted">
        <span className="lang-text">{title}</span>
      </span>
      <span className="figure block truncate">{children}</span>
    </span>
  );
}
