/*
 * Shows a centred title where there is nothing else to show, with an optional icon above it and an
 * optional hint and action below. Each optional part is left out together with its wrapper, so it
 * leaves no gap.
 */
import type { ReactNode } from 'react';
import { classNames } from './class-names';

interface EmptyStateProps {
  /**
   * Decoration only: it is hidden from screen readers, so the title must make sense alone.
   */
  icon?: ReactNode;
  title: string;
  /** A hint about what would appear here. */
  children?: ReactNode;
  action?: ReactNode;
  className?: string;
}

export function EmptyState({ icon, title, children, action, className }: EmptyStateProps) {
  return (
    <div
      className={classNames(
        'flex flex-col items-center justify-center px-6 py-8 text-center',
        className,
      )}
    >
      {icon && (
        <div
          aria-hidden
          className="mb-3 grid size-10 place-items-center rounded-md bg-raised text-muted"
        >
          {icon}
        </div>
      )}
      <p className="lang-text font-medium">{title}</p>
      {children && <p className="lang-text mt-1 max-w-sm text-sm text-muted">{children}</p>}
      {action && <div className="mt-4">{action}</div>}
    </div>
  );
}
