import { classNames } from './class-names';

/** A placeholder for text that is loading; the class sets its size. */
export function SkeletonBar({ className }: { className?: string }) {
  return (
    <div aria-hidden className={classNames('h-3 animate-pulse rounded-xs bg-white/6', className)} />
  );
}
