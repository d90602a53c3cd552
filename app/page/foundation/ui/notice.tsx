import type { ReactNode } from 'react';
import { classNames } from './class-names';
import { toneText } from './tones';

interface NoticeProps {
  tone?: 'loss' | 'warn';
  className?: string;
  children: ReactNode;
}

/**
 * A boxed error message, or with the tone `warn` a caveat about what is shown. Renders nothing
 * without a text.
 */
export function Notice({ tone = 'loss', className, children }: NoticeProps) {
  if (!children) return null;
  return (
    <div
      role="alert"
      className={classNames(
        'lang-text rounded-sm border border-current/30 bg-current/10 px-3 py-2 text-sm wrap-anywhere',
        toneText[tone],
        className,
      )}
    >
      {children}
    </div>
  );
}
