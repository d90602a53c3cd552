import { useId } from 'react';

function CornerArc({ className }: { className: string }) {
  const gradient = useId();
  return (
    <svg viewBox="0 0 100 100" fill="none" className={`absolute size-[46rem] ${className}`}>
      <linearGradient id={gradient} x1="1" y1="0.4" x2="0.4" y2="1">
        <stop stopColor="currentColor" stopOpacity="0" />
        <stop offset="0.5" stopColor="currentColor" stopOpacity="0.35" />
        <stop offset="1" stopColor="currentColor" stopOpacity="0" />
      </linearGradient>
      <circle cx="50" cy="50" r="49" stroke={`url(#${gradient})`} strokeWidth="0.2" />
    </svg>
  );
}

/** A soft glow behind the steps, with a faint arc across two corners. */
export function Backdrop({ hasArcs }: { hasArcs: boolean }) {
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0 text-accent">
      <div className="absolute inset-0 bg-radial-[50rem_26rem_at_50%_22%] from-accent/9 to-transparent" />
      {hasArcs ? (
        <>
          <CornerArc className="-top-[26rem] -left-[28rem]" />
          <CornerArc className="-right-[28rem] -bottom-[26rem] rotate-180" />
        </>
      ) : (
        <>
          <div className="absolute inset-0 bg-radial-[34rem_24rem_at_8%_90%] from-info/7 to-transparent" />
          <div className="absolute inset-0 bg-radial-[34rem_24rem_at_92%_90%] from-warn/6 to-transparent" />
        </>
      )}
    </div>
  );
}
