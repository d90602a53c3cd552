/*
 * Draws an invented line for a symbol. The walk turns the symbol's characters into a seed and the
 * seed into 28 levels, and the component scales these to the box and fades a gradient out below
 * them. No clock or Math.random is involved, so rendering again doesn't change the shape.
 */
import { useId } from 'react';
import { toSvgPoints } from '../figures';

const POINT_COUNT = 28;
const [WIDTH, HEIGHT, MARGIN] = [172, 38, 4];

/** A random walk seeded by the symbol's FNV-1a hash, so that a symbol always looks the same. */
function walk(symbol: string, drift: number): number[] {
  let seed = 0x811c9dc5;
  for (let index = 0; index < symbol.length; index += 1) {
    seed = Math.imul(seed ^ symbol.charCodeAt(index), 0x01000193);
  }
  let level = 0;
  return Array.from({ length: POINT_COUNT }, (_, index) => {
    // The unsigned shift brings the seed back to 0 up to 2^32 - 1, so the division below yields a
    // fraction from 0 to just under 1.
    seed = (Math.imul(1664525, seed) + 1013904223) >>> 0;
    // Each step is noise of up to 0.8 either way plus a small drift. The drift adds up to about
    // 0.49 over the line, so a positive symbol can still end lower than it began.
    level += 1.6 * (seed / 2 ** 32 - 0.5) + (drift / POINT_COUNT) * (index / POINT_COUNT + 0.4);
    return level;
  });
}

/** A decorative line in the current text colour. It shows no prices. */
export function PseudoSparkline({ symbol, positive }: { symbol: string; positive: boolean }) {
  const gradientId = useId();
  const levels = walk(symbol, positive ? 0.55 : -0.55);
  const min = Math.min(...levels);
  const range = Math.max(...levels) - min || 1;
  const line = toSvgPoints(
    levels.map((level, index) => [
      (index / (POINT_COUNT - 1)) * (WIDTH - 2 * MARGIN) + MARGIN,
      HEIGHT - MARGIN - ((level - min) / range) * (HEIGHT - 2 * MARGIN),
    ]),
  );
  return (
    <svg aria-hidden viewBox={`0 0 ${WIDTH} ${HEIGHT}`} className="w-full">
      <linearGradient id={gradientId} x2="0" y2="1">
        <stop stopColor="currentColor" stopOpacity={0.28} />
        <stop offset="1" stopColor="currentColor" stopOpacity={0} />
      </linearGradient>
      <polygon
        points={`${line} ${WIDTH - MARGIN},${HEIGHT} ${MARGIN},${HEIGHT}`}
        fill={`url(#${gradientId})`}
      />
      <polyline
        points={line}
        strokeWidth={1.6}
        strokeLinejoin="round"
        strokeLinecap="round"
        className="fill-none stroke-current"
      />
    </svg>
  );
}
