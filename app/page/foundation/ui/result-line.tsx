import { CircleAlert, CircleCheck, Clock } from 'lucide-react';
import type { ReactNode } from 'react';
import { detectTextDirection } from '../i18n';
import { classNames } from './class-names';
import { Spinner } from './spinner';

const looks = {
  waiting: { icon: <Clock size={16} />, color: 'text-soft' },
  running: { icon: <Spinner />, color: 'text-soft' },
  passed: { icon: <CircleCheck size={16} />, color: 'text-accent' },
  failed: { icon: <CircleAlert size={16} />, color: 'text-loss' },
};

interface ResultLineProps {
  result: keyof typeof looks;
  /** May be the server's English text inside a Hebrew page. */
  text: ReactNode;
  /** The reason, in smaller type below. */
  detail?: string | undefined;
  /** Tints a box around the line. */
  isBoxed?: boolean;
  children?: ReactNode;
}

/** The status or result of a request. Screen readers announce it. */
export function ResultLine({ result, text, detail, isBoxed = false, children }: ResultLineProps) {
  const { icon, color } = looks[result];
  return (
    <div
      role={result === 'failed' ? 'alert' : 'status'}
      className={classNames(
        'flex min-w-0 items-center gap-2 text-start',
        isBoxed && 'min-h-8 rounded-sm border border-current/20 bg-current/7 px-3 py-1',
        color,
      )}
    >
      <span className="flex shrink-0">{icon}</span>
      <div className="min-w-0 wrap-anywhere">
        <bdi dir={typeof text === 'string' ? detectTextDirection(text) : undefined}>{text}</bdi>
        {detail && (
          <p
            dir={detectTextDirection(detail)}
            className="max-h-16 overflow-y-auto text-xs whitespace-pre-line text-soft"
          >
            {detail}
          </p>
        )}
      </div>
      {children}
    </div>
  );
}
