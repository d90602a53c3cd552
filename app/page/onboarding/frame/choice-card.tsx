/** The shared style of the mission, agent and broker cards. */
import { classNames } from '../../foundation/ui';

export function choiceCardClasses(isChosen: boolean): string {
  return classNames(
    'relative flex flex-col items-center gap-2.5 rounded-lg border bg-card p-5 transition duration-200',
    isChosen
      ? 'border-accent/70 bg-linear-to-b from-accent/10 to-transparent shadow-[0_0_40px_-16px_var(--color-accent)]'
      : 'border-line-strong hover:border-white/20',
  );
}

export function RadioDot({ isChosen }: { isChosen: boolean }) {
  return (
    <span
      aria-hidden
      className={classNames(
        'absolute start-4 top-4 size-[18px] rounded-full',
        isChosen ? 'border-[6px] border-accent bg-on-accent' : 'border border-white/25',
      )}
    />
  );
}
