import { X } from 'lucide-react';
import { useId, useLayoutEffect, useRef, type ReactNode } from 'react';
import { classNames } from './class-names';
import { IconButton } from './icon-button';

const widths = { small: 'w-96', medium: 'w-[36rem]', large: 'w-[60rem]', wide: 'h-full w-[80rem]', window: 'h-full w-full' };

interface DialogProps {
  title: string;
  closeLabel: string;
  /** Asked for by the close button, Escape, or a press beside the dialog. */
  onClose: () => void;
  /** What else may close it: a press beside it too, only Escape, or nothing but its buttons. */
  closedBy?: 'any' | 'closerequest' | 'none';
  width?: keyof typeof widths;
  /** Shown in place of the title, which then only names the dialog for screen readers. */
  heading?: ReactNode;
  /** Stays under the header while the body scrolls. */
  banner?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/** A modal dialog. It is open while it is mounted, and restores the focus when it unmounts. */
export function Dialog({
  title,
  closeLabel,
  onClose,
  closedBy = 'any',
  width = 'medium',
  heading,
  banner,
  footer,
  children,
}: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();

  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    return () => element?.close();
  }, []);

  return (
    <dialog
      ref={dialog}
      closedby={closedBy}
      aria-labelledby={titleId}
      onCancel={(event) => {
        // A file chooser inside the dialog cancels too.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onClose();
      }}
      // A second Escape closes a native dialog despite the prevented cancel. Closing is the owner's
      // decision, so it is reopened.
      onClose={(event) => {
        if (event.target !== event.currentTarget || event.currentTarget.open) return;
        event.currentTarget.showModal();
        onClose();
      }}
      className={classNames(
        'fixed inset-0 m-auto max-h-[calc(100dvh-3rem)] max-w-[calc(100dvw-3rem)] flex-col overflow-clip rounded-lg border border-line-strong bg-card text-ink shadow-dialog open:flex',
        'transition-[opacity,translate] duration-200 ease-settle starting:translate-y-2 starting:opacity-0',
        'backdrop:bg-bar/70 backdrop:backdrop-blur-[2px] backdrop:transition-opacity backdrop:duration-200 starting:backdrop:opacity-0',
        widths[width],
      )}
    >
      <header className="flex min-h-12 shrink-0 items-center gap-3 border-b border-line ps-5 pe-2.5">
        <h2 id={titleId} className={heading ? 'sr-only' : 'lang-text min-w-0 flex-1 truncate text-lg font-semibold'}>
          {title}
        </h2>
        {heading && <div className="min-w-0 flex-1 py-2.5">{heading}</div>}
        <IconButton label={closeLabel} onClick={onClose}>
          <X size={16} />
        </IconButton>
      </header>
      {banner}
      <div className="min-h-0 flex-1 overflow-y-auto p-5">{children}</div>
      {footer && (
        <footer className="flex shrink-0 items-center justify-end gap-2 border-t border-line bg-page/40 px-5 py-3">
          {footer}
        </footer>
      )}
    </dialog>
  );
}
