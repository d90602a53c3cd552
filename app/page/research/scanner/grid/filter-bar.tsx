import type { ReactNode } from 'react';

interface LabelledProps {
  label: string;
  children: ReactNode;
}

/** A titled row of controls. */
export function FilterBar({ label, children }: LabelledProps) {
  return (
    <div role="group" aria-label={label} className="flex gap-3 px-4 py-2">
      <span className="w-24 shrink-0 text-sm leading-8 font-medium text-soft">{label}</span>
      <div className="flex flex-1 flex-wrap items-center gap-x-4 gap-y-2">{children}</div>
    </div>
  );
}

/** Controls behind a short caption. Each control carries its own accessible name. */
export function Captioned({ label, children }: LabelledProps) {
  return (
    <div className="flex items-center gap-1.5 text-sm text-muted">
      {label}
      {children}
    </div>
  );
}
