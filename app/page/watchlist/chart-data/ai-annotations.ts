import type {
  StockAnalysis,
  StockAnalysisAnnotation,
  StockAnalysisLevel,
} from '../../../shared/stock-analysis';
import type { AiChartAnnotation } from '../types';

/** More would hide the chart. */
const MAX_ANNOTATIONS = 8;

const green = 'var(--color-gain)';
const red = 'var(--color-loss)';
const blue = 'var(--color-info)';

const annotationKinds: Record<StockAnalysisAnnotation['kind'], { label: string; color: string }> = {
  support_zone: { label: 'Support Zone', color: green },
  resistance_zone: { label: 'Resistance Zone', color: red },
  target: { label: 'Target', color: green },
  stop: { label: 'Stop', color: red },
  level: { label: 'Level', color: blue },
};

/** Lower ranks are more important. */
const levelKinds: Record<
  StockAnalysisLevel['kind'],
  { rank: number; label: string; color: string }
> = {
  entry: { rank: 1, label: 'Entry', color: 'var(--color-warn)' },
  stop: { rank: 2, label: 'Stop', color: red },
  target: { rank: 3, label: 'Target', color: green },
  vwap: { rank: 4, label: 'VWAP', color: 'var(--color-violet)' },
  support: { rank: 5, label: 'Support', color: green },
  resistance: { rank: 5, label: 'Resistance', color: red },
  session_high: { rank: 6, label: 'Session High', color: red },
  session_low: { rank: 6, label: 'Session Low', color: green },
  premarket_high: { rank: 7, label: 'PM High', color: red },
  premarket_low: { rank: 7, label: 'PM Low', color: green },
  pivot: { rank: 8, label: 'Pivot', color: blue },
  prev_close: { rank: 9, label: 'Prev Close', color: green },
};

/** Matches a price or a range at the end of a label: "Support $412.50 - 415", "Stop @ 5". */
const pricesAtEnd = /(?:^|\s)@?\s*\$?(\d+(?:\.\d+)?)(?:\s*[-–—]\s*\$?\d+(?:\.\d+)?)?\s*$/;
/** How far a price in a label may differ from the real one. "EMA 20" contains none. */
const LABEL_PRICE_TOLERANCE = 0.05;

/** Removes the price from the label, since the chart shows it beside. */
function cleanLabel(label: string, price: number, fallback: string): string {
  const [text = '', written = NaN] = pricesAtEnd.exec(label) ?? [];
  const isPrice = Math.abs(Number(written) - price) <= LABEL_PRICE_TOLERANCE * price;
  const words = isPrice ? label.slice(0, label.length - text.length) : label;
  return words.replace(/\s+/g, ' ').trim() || fallback;
}

function toAnnotation(
  { kind, price, priceLow, priceHigh, label, color }: StockAnalysisAnnotation,
  index: number,
): AiChartAnnotation | null {
  const id = `ai-ann-${index}`;
  const isZone = kind === 'support_zone' || kind === 'resistance_zone';
  if (isZone && priceLow !== null && priceHigh !== null) {
    const [low, high] = [Math.min(priceLow, priceHigh), Math.max(priceLow, priceHigh)];
    const look = annotationKinds[kind];
    return {
      kind: 'zone',
      id,
      priceLow: low,
      priceHigh: high,
      color: color ?? look.color,
      label: cleanLabel(label, priceLow, look.label),
    };
  }
  if (price === null) return null;
  const look = annotationKinds[isZone ? 'level' : kind];
  return {
    kind: 'horizontal',
    id,
    price,
    color: color ?? look.color,
    label: cleanLabel(label, price, look.label),
  };
}

/** Two prices count as one within 4 cents, or a thousandth from a price of 40 on. */
const toleranceAt = (price: number) => Math.max(0.04, 0.001 * Math.abs(price));

function isAt(price: number, drawn: AiChartAnnotation): boolean {
  if (drawn.kind === 'horizontal') {
    return Math.abs(price - drawn.price) <= toleranceAt(Math.max(price, drawn.price));
  }
  const { priceLow, priceHigh } = drawn;
  return price >= priceLow - toleranceAt(priceLow) && price <= priceHigh + toleranceAt(priceHigh);
}

/**
 * Converts an analysis to chart annotations: its zones and lines, then its key levels by rank.
 * Skips levels that coincide with an earlier annotation.
 */
export function toChartAnnotations({
  annotations,
  keyLevels,
}: Pick<StockAnalysis, 'annotations' | 'keyLevels'>): AiChartAnnotation[] {
  const drawn = annotations.map(toAnnotation).filter((annotation) => annotation !== null);
  const byRank = keyLevels.toSorted(
    (first, second) => levelKinds[first.kind].rank - levelKinds[second.kind].rank,
  );
  for (const [index, { kind, price, label }] of byRank.entries()) {
    if (drawn.some((annotation) => isAt(price, annotation))) continue;
    const { color, label: fallback } = levelKinds[kind];
    drawn.push({
      kind: 'horizontal',
      id: `ai-level-${index}-${kind}`,
      price,
      color,
      label: cleanLabel(label, price, fallback),
    });
  }
  return drawn.slice(0, MAX_ANNOTATIONS);
}
