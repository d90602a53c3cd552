/*
 * Renders a button from a table of tones and a table of sizes, with an optional icon before its
 * text. Native button attributes pass through, but while it is busy a spinner takes the place of
 * the icon and clicks do nothing.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './class-names';
import { Spinner } from './spinner';

/**
 * The keys are the values that the `tone` prop accepts, so a new entry extends the prop as well.
 */
const tones = {
  /** The main action; also "buy". */
  primary:
    'bg-accent text-on-accent hover:bg-[color-mix(in_oklab,var(--color-accent),white_14%)] active:bg-[color-mix(in_oklab,var(--color-accent),black_10%)]',
  plain:
    'border border-line-strong bg-raised text-ink hover:border-white/16 hover:bg-track active:bg-raised',
  quiet: 'text-soft hover:bg-white/6 hover:text-ink active:bg-white/4',
  /** A destructive action; also "sell". */
  danger:
    'bg-loss text-on-loss hover:bg-[color-mix(in_oklab,var(--color-loss),white_14%)] active:bg-[color-mix(in_oklab,var(--color-loss),black_10%)]',
};

/**
 * `IconButton` has a table of widths with the same keys, which must match these heights.
 */
const sizes = {
  small: 'h-6 gap-1.5 rounded-xs px-2 text-sm',
  medium: 'h-8 gap-2 rounded-sm px-3 text-base',
  large: 'h-10 gap-2 rounded-sm px-4 text-lg',
};

export interface ButtonProps extends ComponentProps<'button'> {
  tone?: keyof typeof tones;
  size?: keyof typeof sizes;
  icon?: ReactNode;
  /** Shows a busy state. The button ignores clicks meanwhile, but keeps the focus. */
  busy?: boolean;
}

/** A toggle button (a bar size, a chart type) sets `aria-pressed`. */
export function Button({
  tone = 'plain',
  size = 'medium',
  icon,
  busy = false,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  // The order of the attributes matters: `type` precedes the caller's, so that a form can ask for
  // a submit button, while the busy state follows them and can't be overridden. Preventing the
  // default keeps a busy submit button from submitting its form.
  return (
    <button
      type="button"
      {...rest}
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      className={classNames(
        'inline-flex shrink-0 items-center justify-center font-medium whitespace-nowrap transition-colors',
        'disabled:pointer-events-none disabled:opacity-40 aria-disabled:opacity-70',
        'aria-pressed:border-accent/30 aria-pressed:bg-accent/12 aria-pressed:text-accent',
        tones[tone],
        sizes[size],
        className,
      )}
    >
      {busy ? <Spinner /> : icon}
      {children != null && <span className="lang-text">{children}</span>}
    </button>
  );
}
