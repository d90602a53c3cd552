import { useId, type KeyboardEvent, type ReactNode } from 'react';
import { classNames } from './class-names';

export interface Tab<Id extends string> {
  id: Id;
  label: ReactNode;
  content: ReactNode;
  /** Keeps the content's state while another tab is shown. */
  keepMounted?: boolean;
}

interface TabsProps<Id extends string> {
  label: string;
  tabs: Tab<Id>[];
  selected: Id;
  onSelect: (id: Id) => void;
  /** Beside the tabs, at the far end. */
  actions?: ReactNode;
  className?: string;
}

const steps: Record<string, (index: number, count: number) => number> = {
  ArrowRight: (index, count) => (index + 1) % count,
  ArrowLeft: (index, count) => (index - 1 + count) % count,
  Home: () => 0,
  End: (_index, count) => count - 1,
};

/** Where tabs run from right to left. */
const mirroredKeys: Record<string, string> = { ArrowRight: 'ArrowLeft', ArrowLeft: 'ArrowRight' };

export function Tabs<Id extends string>({
  label,
  tabs,
  selected,
  onSelect,
  actions,
  className,
}: TabsProps<Id>) {
  const baseId = useId();

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    const { key, currentTarget } = event;
    const step = steps[(currentTarget.matches(':dir(rtl)') && mirroredKeys[key]) || key];
    if (!step) return;
    event.preventDefault();
    const index = step(
      tabs.findIndex((tab) => tab.id === selected),
      tabs.length,
    );
    const next = tabs[index];
    if (!next) return;
    onSelect(next.id);
    currentTarget.querySelectorAll<HTMLElement>('[role=tab]')[index]?.focus();
  }

  return (
    <div className={classNames('flex min-h-0 flex-col', className)}>
      <div className="flex h-10 shrink-0 items-stretch border-b border-line px-2">
        <div role="tablist" aria-label={label} onKeyDown={onKeyDown} className="flex min-w-0 gap-1">
          {tabs.map(({ id, label: words }) => (
            <button
              key={id}
              type="button"
              role="tab"
              id={`${baseId}-${id}-tab`}
              aria-controls={`${baseId}-${id}`}
              aria-selected={id === selected}
              tabIndex={id === selected ? 0 : -1}
              onClick={() => onSelect(id)}
              className={classNames(
                'relative truncate rounded-xs px-2.5 font-medium transition-colors focus-visible:-outline-offset-2',
                'after:absolute after:inset-x-2.5 after:-bottom-px after:h-0.5 after:rounded-full after:transition-colors',
                id === selected
                  ? 'text-ink after:bg-accent'
                  : 'text-muted after:bg-transparent hover:text-soft',
              )}
            >
              <span className="lang-text">{words}</span>
            </button>
          ))}
        </div>
        {actions && <div className="ms-auto flex shrink-0 items-center gap-1">{actions}</div>}
      </div>
      {tabs.map(({ id, content, keepMounted }) => {
        const shown = id === selected;
        return (
          <div
            key={id}
            role="tabpanel"
            id={`${baseId}-${id}`}
            aria-labelledby={`${baseId}-${id}-tab`}
            hidden={!shown}
            className="relative min-h-0 flex-1 overflow-y-auto"
          >
            {(shown || keepMounted) && content}
          </div>
        );
      })}
    </div>
  );
}
