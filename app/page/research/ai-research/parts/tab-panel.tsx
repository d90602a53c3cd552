/*
 * Provides the layout pieces that the research tabs are built from: a titled card, captioned
 * groups within it, chips, and the texts and button for loading. None of them holds state, so
 * loading flags and the refresh callback come from the caller. Captions go through one component,
 * which keeps tiles and sections alike.
 */
import { RefreshCw, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, classNames } from '../../../foundation/ui';

interface TabPanelProps {
  icon: LucideIcon;
  title: string;
  subtitle?: string;
  actions?: ReactNode;
  children: ReactNode;
}

export function TabPanel({ icon: Icon, title, subtitle, actions, children }: TabPanelProps) {
  return (
    <section aria-label={title} className="rounded-md border border-line bg-card shadow-card">
      <header className="flex min-h-14 flex-wrap items-center gap-3 border-b border-line px-4 py-2">
        <Icon size={18} className="shrink-0 text-muted" />
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">{title}</h2>
          {subtitle && <p className="truncate text-sm text-muted">{subtitle}</p>}
        </div>
        {actions}
      </header>
      <div className="flex flex-col gap-4 p-4 wrap-anywhere">{children}</div>
    </section>
  );
}

export function RefreshButton({ loading, onRefresh }: { loading: boolean; onRefresh: () => void }) {
  return (
    <Button
      icon={<RefreshCw size={14} className={classNames(loading && 'animate-spin')} />}
      disabled={loading}
      onClick={onRefresh}
    >
      {loading ? 'Loading…' : 'Refresh'}
    </Button>
  );
}

/** A placeholder for missing or loading content. */
export function Placeholder({ loading, children }: { loading?: boolean; children: ReactNode }) {
  return (
    <p className={classNames('py-8 text-center text-muted', loading && 'animate-pulse')}>
      {children}
    </p>
  );
}

/**
 * A given `className` replaces the muted colour instead of joining it, so two text colours don't
 * compete. A caller that passes only spacing therefore loses the muted colour.
 */
export function Caption({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <p
      className={classNames(
        'text-xs font-medium tracking-wide uppercase',
        className ?? 'text-muted',
      )}
    >
      {children}
    </p>
  );
}

export function Section({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2">
      <Caption>{caption}</Caption>
      {children}
    </div>
  );
}

/** Chips for the non-empty texts. Unlike badges, long ones wrap. */
export function Tags(props: { tags: (string | null | undefined)[]; className?: string }) {
  // The texts serve as React keys below, so duplicates have to go: ['AI', null, 'AI', ''] becomes
  // ['AI'].
  const present = [...new Set(props.tags)].filter(Boolean);
  // An empty list element would still take up a gap in a flex column such as that of `Section`.
  if (present.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-1.5">
      {present.map((tag) => (
        <li
          key={tag}
          className={classNames(
            'rounded-sm bg-current/10 px-2 py-0.5 text-sm',
            props.className ?? 'text-soft',
          )}
        >
          {tag}
        </li>
      ))}
    </ul>
  );
}
