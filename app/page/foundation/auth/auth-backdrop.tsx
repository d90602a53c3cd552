/** An arc shaped like a rising price chart. */
const risingArc = 'M-60 905C420 890 830 740 1180 330';
/**
 * Starts 40 units below the rising arc, left of the visible area, and ends at the same height of
 * 330 but at x 1500, past the right edge of 1440, so neither end shows.
 */
const lowerArc = 'M-60 945C520 935 1050 800 1500 330';

/** The sign-in background: black, with two arcs that rise out of a green glow. */
export function AuthBackdrop() {
  // Later elements paint over earlier ones, so the grain comes last to cover everything. The
  // rising arc ends at 1180,330; the glow, both circles, the dashed line and the end of the arc
  // gradient repeat that point and must move with it. The area path continues from there to the
  // right edge, down to 960 and back to x -60.
  return (
    <svg
      aria-hidden
      viewBox="0 0 1440 960"
      preserveAspectRatio="xMidYMid slice"
      className="absolute inset-0 size-full"
      fill="none"
    >
      <defs>
        <linearGradient id="arc" gradientUnits="userSpaceOnUse" x1="0" y1="900" x2="1180" y2="330">
          <stop stopColor="#00b45e" stopOpacity="0" />
          <stop offset="1" stopColor="#4df5ae" />
        </linearGradient>
        <linearGradient id="area" gradientUnits="userSpaceOnUse" x1="0" y1="330" x2="0" y2="960">
          <stop stopColor="#00d971" stopOpacity="0.11" />
          <stop offset="1" stopColor="#00d971" stopOpacity="0" />
        </linearGradient>
        <radialGradient id="glow">
          <stop stopColor="#00d971" stopOpacity="0.15" />
          <stop offset="1" stopColor="#00d971" stopOpacity="0" />
        </radialGradient>
        {/* Grain prevents banding in the dark gradients. */}
        <filter id="grain">
          <feTurbulence baseFrequency="0.9" numOctaves="2" />
          <feColorMatrix values="0 0 0 0 1  0 0 0 0 1  0 0 0 0 1  0.4 0 0 0 0" />
        </filter>
      </defs>
      <ellipse cx="1180" cy="330" rx="620" ry="460" fill="url(#glow)" />
      <ellipse cx="300" cy="1000" rx="760" ry="360" fill="url(#glow)" />
      <path d={`${risingArc}H1440V960H-60Z`} fill="url(#area)" />
      <path d={lowerArc} stroke="url(#arc)" strokeOpacity="0.25" />
      <path d={risingArc} stroke="url(#arc)" strokeWidth="2" />
      <path d="M1180 330H1440" stroke="#4df5ae" strokeOpacity="0.35" strokeDasharray="2 6" />
      <circle cx="1180" cy="330" r="12" fill="#00d971" fillOpacity="0.2" />
      <circle cx="1180" cy="330" r="4" fill="#4df5ae" />
      <rect width="1440" height="960" filter="url(#grain)" opacity="0.05" />
    </svg>
  );
}
