/*
 * Wraps `Button` for a lone icon. The child is passed as the icon rather than as content, so the
 * spinner replaces it while the button is busy.
 */
import type { ReactNode } from 'react';
import { Button, type ButtonProps } from './button';
import { classNames } from './class-names';

/**
 * Equal to the heights of `Button`, which makes it square; the padding must be overridden to leave
 * room for the icon.
 */
const widths = { small: 'w-6 px-0!', medium: 'w-8 px-0!', large: 'w-10 px-0!' };

interface IconButtonProps extends Omit<ButtonProps, 'children' | 'icon' | 'title'> {
  /** Read out by screen readers, and shown as the tooltip. */
  label: string;
  children: ReactNode;
}

export function IconButton({
  label,
  tone = 'quiet',
  size = 'medium',
  className,
  children,
  ...rest
}: IconButtonProps) {
  return (
    <Button
      {...rest}
      tone={tone}
      size={size}
      icon={children}
      aria-label={label}
      title={label}
      className={classNames(widths[size], className)}
    />
  );
}
