import { classNames } from './class-names';

/** Holds the place of words that are on their way; its size comes with the class. */
export function SkeletonBar({ className }: { className?: string }) {
  return (
    <div aria-hidden className={classNames('h-3 animate-pulse rounded-xs bg-white/6', className)} />
  );
}
