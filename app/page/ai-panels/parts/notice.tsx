import type { ReactNode } from 'react';
import { classNames, toneText } from '../../foundation/ui';

/** A failure, or with the tone `warn` a caveat about what is shown. */
export function Notice({
  tone = 'loss',
  children,
}: {
  tone?: 'loss' | 'warn';
  children: ReactNode;
}) {
  return (
    <div
      role="alert"
      className={classNames(
        'lang-text rounded-sm border border-current/30 bg-current/10 px-3 py-2 text-sm wrap-anywhere',
        toneText[tone],
      )}
    >
      {children}
    </div>
  );
}
