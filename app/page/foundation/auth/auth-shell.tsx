/*
 * Draws the dialog that frames the sign-in screens, with the brand at the top and the current
 * screen as its children. AuthGate swaps those children inside the same shell, so the dialog stays
 * mounted and its focus and entrance animation happen once, not for each screen.
 */
import { useState, type ReactNode } from 'react';
import { LogoMark, Wordmark } from '../brand/logo';

const MARK_SIZE = 44;

/**
 * Falls back to the drawn logo when the image can't be loaded. Both have the same size, so the
 * heading doesn't shift. The failure is remembered until the component unmounts.
 */
function Mark() {
  const [failed, setFailed] = useState(false);
  if (failed) return <LogoMark size={MARK_SIZE} />;
  return (
    <img
      src="/nimbrel-mark.png"
      alt="Nimbrel"
      width={MARK_SIZE}
      height={MARK_SIZE}
      onError={() => setFailed(true)}
    />
  );
}

/** Focuses the dialog, so that screen readers announce it and Tab reaches its first control. */
const takeFocus = (dialog: HTMLElement | null) => dialog?.focus();

/**
 * The full-window dialog around the sign-in screens. English only, even if the user chose Hebrew.
 */
export function AuthShell({ children }: { children: ReactNode }) {
  // The focus callback is defined outside the component so that its identity is stable. React
  // calls a new ref callback after each render, which would pull focus away from the button in
  // use.
  return (
    <div lang="en" className="fixed inset-0 bg-black">
      <img src="/sign-in-backdrop.svg" alt="" className="absolute inset-0 size-full object-cover" />
      <div className="absolute inset-0 grid place-items-center overflow-y-auto p-6">
        <div className="window-bar fixed inset-x-0 top-0 h-header" />
        <div
          ref={takeFocus}
          tabIndex={-1}
          role="dialog"
          aria-modal="true"
          aria-label="Sign in to Nimbrel"
          className="relative w-[27rem] max-w-full rounded-xl outline-none border border-line-strong bg-card/75 px-10 pt-9 pb-8 shadow-dialog backdrop-blur-2xl transition-[opacity,translate] duration-700 ease-settle starting:translate-y-4 starting:opacity-0"
        >
          <div className="mb-10 flex items-center gap-3">
            <Mark />
            <Wordmark className="text-2xl" />
            <span className="mt-0.5 rounded-full border border-accent/30 bg-accent/10 px-2 text-xs font-medium text-accent">
              beta
            </span>
          </div>
          {children}
        </div>
      </div>
    </div>
  );
}
