import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export interface ModalProps extends Omit<ComponentProps<'dialog'>, 'onClose' | 'ref'> {
  /** Called on Escape or a click on the backdrop. */
  onClose: () => void;
  /** What else may close it: also a backdrop click, only Escape, or only its buttons. */
  closedBy?: 'any' | 'closerequest' | 'none';
}

/** The `ref` of a dialog that is open while it is mounted. It restores the focus afterwards. */
export function openModal(dialog: HTMLDialogElement): () => void {
  dialog.showModal();
  return () => dialog.close();
}

/** An empty modal panel. It is open while it is mounted. */
export function Modal({ onClose, closedBy = 'any', className, ...rest }: ModalProps) {
  return (
    <dialog
      {...rest}
      ref={openModal}
      closedby={closedBy}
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
        'backdrop:bg-bar/75 backdrop:transition-opacity backdrop:duration-200 starting:backdrop:opacity-0',
        className,
      )}
    />
  );
}
