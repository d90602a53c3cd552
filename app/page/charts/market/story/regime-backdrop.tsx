/*
 * Paints the moving background of the market story. RegimeBackdrop picks a palette by regime and
 * layers a tint, a glow and a set of wavy lines, one Stream for each index up to the palette's
 * count. A Stream derives its height, swing, brightness and timing from its index alone, so the
 * picture is the same on every render without stored state. The stylesheet receives the timing
 * through custom properties.
 */
import { useId, type CSSProperties } from 'react';
import type { MarketRegime } from '../types';
import './regime-backdrop.css';

interface Palette {
  /**
   * The streams cycle through all three. The second also colours the glow, where '1f' is appended
   * to it as the alpha, so it must be a six-digit hex colour.
   */
  accents: [string, string, string];
  tint: string;
  streams: number;
}

const [green, mint, blue, violet, amber, red] = [
  '#00d971',
  '#34e8a4',
  '#62a8ff',
  '#8b7cf8',
  '#ffc46b',
  '#ff5577',
];

const marketRegimePalette: Record<MarketRegime, Palette> = {
  ai_infrastructure: {
    accents: [green, mint, '#1f8f6a'],
    tint: 'rgba(0,217,113,0.16)',
    streams: 6,
  },
  semiconductors: { accents: [green, blue, mint], tint: 'rgba(98,168,255,0.14)', streams: 6 },
  broad_rally: { accents: [green, '#7ef0bf', mint], tint: 'rgba(0,217,113,0.2)', streams: 7 },
  energy: { accents: [amber, '#ff9f5a', green], tint: 'rgba(255,196,107,0.14)', streams: 5 },
  earnings: { accents: [violet, blue, green], tint: 'rgba(139,124,248,0.14)', streams: 6 },
  sector_rotation: { accents: [blue, violet, green], tint: 'rgba(139,124,248,0.12)', streams: 6 },
  volatility: { accents: [amber, red, blue], tint: 'rgba(255,196,107,0.12)', streams: 7 },
  risk_off: { accents: [red, '#ff8fa3', '#7d8497'], tint: 'rgba(255,85,119,0.12)', streams: 5 },
};

/**
 * Each stream needs its own gradient id, because ids are shared by the whole page and the stroke
 * refers to one by url.
 */
function Stream({ index, palette }: { index: number; palette: Palette }) {
  const gradientId = useId();
  // Spreads the streams evenly from y = 60 to 380: six of them are 64 apart. The Math.max prevents
  // a division by zero for a single stream.
  const y = 60 + (320 * index) / Math.max(1, palette.streams - 1);
  // Varies the swing between neighbours without chance: the indices 0 to 3 give 26, 39, 52 and 35.
  const swing = 26 + ((13 * index) % 30);
  // Later streams are fainter: of six, the first gets 0.5 and the last about 0.23.
  const opacity = 0.18 + ((palette.streams - index) / palette.streams) * 0.32;
  // Offsets in percent mapped to opacities, transparent at both ends. Integer keys are listed in
  // ascending order, which is the order gradient stops need.
  const stops = { 0: 0, 45: opacity, 70: Math.min(0.9, opacity + 0.35), 100: 0 };
  // The durations repeat after four streams (9, 11.5, 14 and 16.5 seconds), while the head start
  // differs for each, so the streams don't move in step. CSSProperties has no custom properties,
  // hence the cast below.
  const timing = { '--pass': `${9 + (index % 4) * 2.5}s`, '--head-start': `${-1.7 * index}s` };
  return (
    <>
      <linearGradient id={gradientId}>
        {Object.entries(stops).map(([percent, stopOpacity]) => (
          <stop
            key={percent}
            offset={`${percent}%`}
            stopColor={palette.accents[index % 3]}
            stopOpacity={stopOpacity}
          />
        ))}
      </linearGradient>
      <path
        className="regime-stream"
        style={timing as CSSProperties}
        d={
          `M -80 ${y} C 180 ${y - swing}, 360 ${y + swing}, 560 ${y} ` +
          `S 940 ${y - 0.8 * swing}, 1180 ${y + 0.4 * swing} S 1500 ${y - swing}, 1760 ${y}`
        }
        fill="none"
        stroke={`url(#${gradientId})`}
        strokeWidth={1 + (index % 3) * 0.6}
        strokeLinecap="round"
        strokeDasharray="120 460"
      />
    </>
  );
}

/** Animated light streams in the regime's colours. Static with `prefers-reduced-motion`. */
export function RegimeBackdrop({ regime }: { regime: MarketRegime | null }) {
  // No regime gives the 'sector_rotation' palette, whereas a name without a palette gives
  // 'ai_infrastructure'. The name can come from an AI story, so it is checked at run time, and
  // hasOwn keeps inherited names such as 'toString' from passing.
  const name = regime ?? 'sector_rotation';
  const palette =
    marketRegimePalette[Object.hasOwn(marketRegimePalette, name) ? name : 'ai_infrastructure'];
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0">
      <div
        className="regime-tint absolute -top-[30%] -right-[5%] h-[160%] w-[60%] opacity-90 blur-[8px]"
        style={{ background: `radial-gradient(${palette.tint}, transparent 70%)` }}
      />
      <div
        className="regime-glow absolute -bottom-[40%] left-[10%] h-[140%] w-[45%] opacity-70 blur-[10px]"
        style={{ background: `radial-gradient(${palette.accents[1]}1f, transparent 72%)` }}
      />
      <svg
        viewBox="0 0 1680 440"
        preserveAspectRatio="xMidYMid slice"
        className="absolute inset-0 size-full"
      >
        {Array.from({ length: palette.streams }, (_, index) => (
          <Stream key={index} index={index} palette={palette} />
        ))}
      </svg>
    </div>
  );
}
