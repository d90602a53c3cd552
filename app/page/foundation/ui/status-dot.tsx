import { classNames } from './class-names';
import { toneText, type Tone } from './tones';

/** A status dot, shown beside a label. `live` makes it pulse. */
export function StatusDot({ tone, live = false }: { tone: Tone; live?: boolean }) {
  return (
    <span
      aria-hidden
      className={classNames('relative inline-flex size-1.5 shrink-0', toneText[tone])}
    >
      {live && (
        <span className="absolute -inset-1 animate-ping rounded-full bg-current opacity-25 [animation-duration:2.4s]" />
      )}
      <span className="absolute -inset-1 rounded-full bg-current opacity-18" />
      <span className="relative size-full rounded-full bg-current" />
    </span>
  );
}
