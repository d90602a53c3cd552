import type { ReactNode } from 'react';

interface GroupHeadingProps {
  icon: ReactNode;
  title: string;
  description: string;
  /** Buttons or badges at the end of the line. */
  children?: ReactNode;
}

/** The heading of a subgroup, picker or connection card. */
export function GroupHeading({ icon, title, description, children }: GroupHeadingProps) {
  return (
    <div className="flex items-center gap-3">
      <span aria-hidden className="grid w-8 shrink-0 place-items-center text-muted">
        {icon}
      </span>
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">{title}</h3>
        <p className="text-sm text-muted">{description}</p>
      </div>
      {children}
    </div>
  );
}
