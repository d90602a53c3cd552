import { classNames } from './class-names';

/** A loading spinner. With a label, screen readers announce it; without one it is decorative. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return (
    <span
      role={label ? 'status' : undefined}
      aria-hidden={label ? undefined : true}
      className={classNames(
        'inline-flex shrink-0 items-center gap-2',
        label && 'text-soft',
        className,
      )}
    >
      <svg viewBox="0 0 16 16" className="size-[1.15em] animate-spin" aria-hidden>
        <circle
          cx="8"
          cy="8"
          r="6.25"
          fill="none"
          stroke="currentColor"
          strokeOpacity="0.22"
          strokeWidth="1.75"
        />
        <path
          d="M8 1.75A6.25 6.25 0 0 1 14.25 8"
          fill="none"
          stroke="currentColor"
          strokeWidth="1.75"
          strokeLinecap="round"
        />
      </svg>
      {label && <span className="lang-text">{label}</span>}
    </span>
  );
}
