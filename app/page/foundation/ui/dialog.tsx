import { X } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { classNames } from './class-names';
import { IconButton } from './icon-button';
import { Modal, type ModalProps } from './modal';

const widths = {
  small: 'w-96',
  medium: 'w-[36rem]',
  large: 'w-[60rem]',
  wide: 'h-full w-[80rem]',
  window: 'h-full w-full',
  /** Places the dialog at the right edge of the window. */
  drawer: 'me-6! h-full w-96',
};

interface DialogProps extends Pick<ModalProps, 'onClose' | 'closedBy'> {
  title: string;
  closeLabel: string;
  width?: keyof typeof widths;
  /** Shown in place of the title, which then only names the dialog for screen readers. */
  heading?: ReactNode;
  /** Stays under the header while the body scrolls. */
  banner?: ReactNode;
  footer?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** A `Modal` with a title, a close button and a scrolling body. */
export function Dialog({
  title,
  closeLabel,
  onClose,
  closedBy,
  width = 'medium',
  heading,
  banner,
  footer,
  className,
  children,
}: DialogProps) {
  const titleId = useId();

  return (
    <Modal
      aria-labelledby={titleId}
      closedBy={closedBy}
      onClose={onClose}
      className={classNames(widths[width], className)}
    >
      <header className="flex min-h-12 shrink-0 items-center gap-3 border-b border-line ps-5 pe-2.5">
        <h2
          id={titleId}
          className={
            heading ? 'sr-only' : 'lang-text min-w-0 flex-1 truncate text-lg font-semibold'
          }
        >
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
    </Modal>
  );
}
