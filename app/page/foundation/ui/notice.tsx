import type { ReactNode } from 'react';
import { classNames } from './class-names';
import { toneText } from './tones';

interface NoticeProps {
  tone?: 'loss' | 'warn' | 'neutral';
  className?: string;
  children: ReactNode;
}

/**
 * A boxed error message; with the tone `warn` a caveat about what is shown, and with `neutral` mere
 * news. Renders nothing without a text.
 */
export function Notice({ tone = 'loss', className, children }: NoticeProps) {
  if (!children) return null;
  return (
    <div
      role={tone === 'neutral' ? 'status' : 'alert'}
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
