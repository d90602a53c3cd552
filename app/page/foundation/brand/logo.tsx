import { useId } from 'react';

/** The logo: an N whose right stem is taller than its left, like a rising chart. */
export function LogoMark({ size = 28 }: { size?: number }) {
  const gradient = useId();
  return (
    <svg width={size} height={size} viewBox="0 0 48 48" aria-hidden className="shrink-0">
      <defs>
        <linearGradient id={gradient} x1="0" y1="48" x2="30" y2="0" gradientUnits="userSpaceOnUse">
          <stop stopColor="#00b45e" />
          <stop offset="1" stopColor="#4df5ae" />
        </linearGradient>
      </defs>
      <rect width="48" height="48" rx="12" fill="#11131a" />
      <rect
        x="0.5"
        y="0.5"
        width="47"
        height="47"
        rx="11.5"
        fill="none"
        stroke="#fff"
        strokeOpacity="0.1"
      />
      <path
        d="M14 37V19L34 29V11"
        fill="none"
        stroke={`url(#${gradient})`}
        strokeWidth="6"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  );
}

export function Wordmark({ className = 'text-xl' }: { className?: string }) {
  return (
    <span dir="ltr" className={`font-bold tracking-tight ${className}`}>
      Nim
      <span className="bg-linear-to-b from-[#4df5ae] to-accent bg-clip-text text-transparent">
        brel
      </span>
    </span>
  );
}
