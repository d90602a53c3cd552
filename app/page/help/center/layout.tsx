/*
 * Provides stateless layout pieces for the help center: a scrolling pane, a card that is a button,
 * and a group heading.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../foundation/ui';

/** A scrollable pane with a column of readable width. */
export function ScrollPane({ children }: { children: ReactNode }) {
  return (
    <div className="min-w-0 flex-1 overflow-y-auto">
      <div className="mx-auto max-w-3xl px-8 py-8">{children}</div>
    </div>
  );
}

/**
 * The given props follow `type`, so they can replace it. `className` is taken out of them first;
 * otherwise it would replace the card's own classes.
 */
export function CardButton({ className, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      {...rest}
      className={classNames(
        'flex w-full flex-col gap-1 rounded-md border border-line bg-raised p-4 text-start transition-colors hover:border-accent/40',
        className,
      )}
    />
  );
}

export function GroupHeading({ children }: { children: ReactNode }) {
  return (
    <h2 className="mb-3 text-xs font-semibold tracking-wider text-muted uppercase">{children}</h2>
  );
}
