import { useId, type ReactNode } from 'react';
import { classNames } from './class-names';

interface PanelProps {
  title: string;
  /** Small text beside the title, such as a count or a date. */
  note?: ReactNode;
  actions?: ReactNode;
  /** Lets a table or chart reach the panel's edges. */
  flush?: boolean;
  className?: string;
  children: ReactNode;
}

export function Panel(props: PanelProps) {
  const { title, note, actions, flush = false, className, children } = props;
  const titleId = useId();
  return (
    <section
      aria-labelledby={titleId}
      className={classNames(
        'flex min-w-0 flex-col overflow-clip rounded-md border border-line bg-card shadow-card',
        className,
      )}
    >
      <header className="flex min-h-10 shrink-0 items-center gap-2 border-b border-line py-1 ps-4 pe-2">
        <h2 id={titleId} className="lang-text truncate text-base font-semibold">
          {title}
        </h2>
        {note != null && <div className="lang-text truncate text-sm text-muted">{note}</div>}
        {actions && <div className="ms-auto flex shrink-0 items-center gap-1">{actions}</div>}
      </header>
      <div className={classNames('min-h-0 flex-1', !flush && 'p-4')}>{children}</div>
    </section>
  );
}
