import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '../../foundation/ui';

const badges = {
  done: 'border-accent bg-accent text-on-accent',
  active: 'border-accent text-accent ring-4 ring-accent/12',
  pending: 'border-line-strong text-muted',
};

interface IbStepCardProps {
  index: number;
  state: keyof typeof badges;
  title: string;
  body: string;
  isLast?: boolean;
  children: ReactNode;
}

export function IbStepCard({ index, state, title, body, isLast, children }: IbStepCardProps) {
  const isDone = state === 'done';
  return (
    <li className="flex gap-4">
      <div aria-hidden className="flex flex-col items-center">
        <span
          className={classNames(
            'grid size-7 place-items-center rounded-full border font-semibold',
            badges[state],
          )}
        >
          {isDone ? <Check size={15} strokeWidth={2.5} /> : index}
        </span>
        {!isLast && (
          <span
            className={classNames('my-2 w-px flex-1', isDone ? 'bg-accent/50' : 'bg-white/12')}
          />
        )}
      </div>
      <div className={classNames('flex min-w-0 flex-1 flex-col gap-2.5', !isLast && 'pb-5')}>
        <div>
          <h2 className="text-lg font-semibold">{title}</h2>
          <p className="text-sm text-muted">{body}</p>
        </div>
        {children}
      </div>
    </li>
  );
}
