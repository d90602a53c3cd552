import type { ReactNode } from 'react';
import { classNames } from './class-names';

interface SwitchProps {
  label: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => void;
  className?: string;
}

export function Switch({ label, checked, onChange, className }: SwitchProps) {
  return (
    <label className={classNames('inline-flex cursor-pointer items-center gap-2.5', className)}>
      <input
        type="checkbox"
        role="switch"
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
        className={classNames(
          'relative h-[18px] w-8 shrink-0 cursor-[inherit] appearance-none rounded-full bg-track inset-ring inset-ring-line-strong transition-colors checked:bg-accent',
          'before:absolute before:top-[3px] before:left-[3px] before:size-3 before:rounded-full before:bg-soft before:transition-[translate,background-color]',
          'checked:before:translate-x-3.5 checked:before:bg-on-accent',
        )}
      />
      <span className="lang-text">{label}</span>
    </label>
  );
}
