import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useI18n } from '../i18n';
import type { GlossaryTerm } from './glossary-terms';

/** Time to move the pointer from the term to its explanation. */
const CLOSE_DELAY_MS = 180;

/** A glossary term that shows its definition on hover or focus. */
export function GlossaryTermButton({
  term,
  children,
}: {
  term: GlossaryTerm;
  children: ReactNode;
}) {
  const { language, textDir } = useI18n();
  const id = useId();
  const button = useRef<HTMLSpanElement>(null);
  const tooltip = useRef<HTMLSpanElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [open, setOpen] = useState(false);

  useEffect(() => () => clearTimeout(timer.current), []);
  useEffect(() => {
    // The browser keeps it on top of everything, beside the term and inside the window.
    if (open && button.current) tooltip.current?.showPopover({ source: button.current });
    else tooltip.current?.hidePopover();
  }, [open]);

  function show() {
    clearTimeout(timer.current);
    setOpen(true);
  }
  function hideSoon() {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS);
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !open) return;
    // Keeps an enclosing dialog open.
    event.preventDefault();
    event.stopPropagation();
    setOpen(false);
  }

  return (
    <>
      {/* Inline, unlike a button, or it would cut an English name in two in Hebrew text. */}
      <span
        ref={button}
        role="button"
        tabIndex={0}
        aria-describedby={open ? id : undefined}
        onPointerEnter={(event) => event.pointerType !== 'touch' && show()}
        onPointerLeave={(event) => event.pointerType !== 'touch' && hideSoon()}
        onFocus={(event) => event.currentTarget.matches(':focus-visible') && show()}
        onBlur={hideSoon}
        onClick={() => (matchMedia('(hover: none)').matches && open ? setOpen(false) : show())}
        onKeyDown={onKeyDown}
        className="cursor-help! rounded-xs underline decoration-muted decoration-dotted underline-offset-3"
      >
        {children}
      </span>
      <span
        ref={tooltip}
        id={id}
        role="tooltip"
        popover="manual"
        dir={textDir}
        onPointerEnter={show}
        onPointerLeave={hideSoon}
        className="glossary-tooltip rounded-md border border-line-strong bg-float px-3.5 py-3 text-base font-normal text-soft shadow-float"
      >
        <span className="mb-1 block font-semibold text-ink">{term.label}</span>
        {term.definition[language]}
      </span>
    </>
  );
}
