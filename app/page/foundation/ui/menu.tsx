import { useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';

export interface MenuItem {
  label: string;
  icon?: ReactNode;
  onSelect: () => void;
  disabled?: boolean;
}

/** To be spread over the button that opens the menu. */
export interface MenuOpener {
  popoverTarget: string;
  'aria-haspopup': 'menu';
  'aria-expanded': boolean;
}

interface MenuProps {
  label: string;
  opener: (opener: MenuOpener) => ReactNode;
  items: MenuItem[];
  /** Shown above the items, such as the signed-in user. */
  header?: ReactNode;
}

/** A menu under its button. The browser places it, keeps it on top and closes it. */
export function Menu({ label, opener, items, header }: MenuProps) {
  const id = useId();
  const menu = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);

  function focusItem(choose: (items: HTMLElement[]) => HTMLElement | undefined) {
    const enabled = menu.current?.querySelectorAll<HTMLElement>('button:not(:disabled)') ?? [];
    choose([...enabled])?.focus();
  }

  function onOpenerKeyDown(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    if (!open) (event.target as HTMLElement).click();
    focusItem((enabled) => enabled.at(event.key === 'ArrowDown' ? 0 : -1));
  }

  function onMenuKeyDown(event: KeyboardEvent) {
    const { key } = event;
    if (key === 'Tab') {
      // Closing returns the focus to the button, so that Tab continues from there.
      menu.current?.hidePopover();
      return;
    }
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) {
      focusItem((enabled) => {
        const current = enabled.indexOf(document.activeElement as HTMLElement);
        return current < 0 && step < 0
          ? enabled.at(-1)
          : enabled[(current + step + enabled.length) % enabled.length];
      });
    } else if (key === 'Home' || key === 'End') {
      focusItem((enabled) => enabled.at(key === 'Home' ? 0 : -1));
    } else if (key.length === 1 && key !== ' ') {
      focusItem((enabled) => {
        const next = enabled.indexOf(document.activeElement as HTMLElement) + 1;
        return [...enabled.slice(next), ...enabled.slice(0, next)].find((item) =>
          item.textContent.trim().toLowerCase().startsWith(key.toLowerCase()),
        );
      });
    } else {
      return;
    }
    event.preventDefault();
  }

  const firstEnabled = items.findIndex(({ disabled }) => !disabled);
  return (
    <>
      <span className="contents" onKeyDown={onOpenerKeyDown}>
        {opener({ popoverTarget: id, 'aria-haspopup': 'menu', 'aria-expanded': open })}
      </span>
      <div
        ref={menu}
        id={id}
        popover="auto"
        onToggle={(event) => setOpen(event.newState === 'open')}
        className="anchored max-h-[calc(100dvh-5rem)] min-w-48 overflow-y-auto rounded-md border border-line-strong bg-float p-1 text-ink shadow-float transition-[opacity,translate] starting:open:-translate-y-1 starting:open:opacity-0"
      >
        {header && <div className="mb-1 border-b border-line px-2.5 py-2">{header}</div>}
        <div role="menu" aria-label={label} onKeyDown={onMenuKeyDown}>
          {items.map((item, index) => (
            <button
              key={index}
              type="button"
              tabIndex={-1}
              role="menuitem"
              disabled={item.disabled}
              // React's own autoFocus acts when the menu is rendered, not when it opens.
              ref={(button) => {
                button?.toggleAttribute('autofocus', index === firstEnabled);
              }}
              onClick={() => {
                menu.current?.hidePopover();
                item.onSelect();
              }}
              className="flex h-8 w-full items-center gap-2.5 rounded-xs px-2.5 whitespace-nowrap outline-none hover:bg-white/7 focus:bg-white/7 disabled:opacity-40"
            >
              {item.icon && <span className="text-muted">{item.icon}</span>}
              <span className="lang-text">{item.label}</span>
            </button>
          ))}
        </div>
      </div>
    </>
  );
}
