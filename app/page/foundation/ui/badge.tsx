/*
 * Renders a short label as a pill in one of the shared tones. The tone selects just a text colour
 * class; the border and the fill mix 26% and 11% of that colour with transparency, so they need no
 * palette of their own.
 */
import type { ReactNode } from 'react';
import { classNames } from './class-names';
import { toneText, type Tone } from './tones';

interface BadgeProps {
  tone?: Tone;
  className?: string;
  children: ReactNode;
}

/** A pill whose faint background and border derive from its text colour. */
export function Badge({ tone = 'neutral', className, children }: BadgeProps) {
  return (
    <span
      className={classNames(
        'inline-flex h-5 shrink-0 items-center gap-1.5 rounded-full border px-2 text-xs font-medium whitespace-nowrap tabular-nums',
        'border-[color-mix(in_srgb,currentColor_26%,transparent)] bg-[color-mix(in_srgb,currentColor_11%,transparent)]',
        toneText[tone],
        className,
      )}
    >
      <span className="lang-text">{children}</span>
    </span>
  );
}
