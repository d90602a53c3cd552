/*
 * Supplies the capital flow groups in two forms: a neutral placeholder for each group, and a
 * normalized copy of a received entry that falls back on such a placeholder. Source and direction
 * decide whether an entry is accepted at all; after that, its fields are repaired one by one. Both
 * forms have the same shape, so a caller that gets null can show the placeholder instead.
 */
import { clamp } from '../../../../shared/clamp';
import type { CapitalFlowGroup } from '../../../../shared/market-overview';
import { isFigure } from '../../../foundation/format';
import { figureOrNull } from '../figures';
import { textOr } from './rows';

const FLOW_SOURCE = 'ETF_PRICE_VOLUME_PROXY';

/**
 * The order here is the order of the placeholders, and so of the groups in the merged overview.
 */
const capitalFlowGroups = [
  { key: 'healthcare', label: 'Healthcare', symbols: ['XLV'] },
  { key: 'energy', label: 'Energy', symbols: ['XLE'] },
  { key: 'financials', label: 'Financials', symbols: ['XLF'] },
  { key: 'technology', label: 'Technology', symbols: ['XLK'] },
  { key: 'ai', label: 'AI Infrastructure', symbols: ['AIQ'] },
  { key: 'semiconductors', label: 'Semiconductors', symbols: ['SMH'] },
  { key: 'consumer', label: 'Consumer', symbols: ['XLY', 'XLP'] },
];

/** Placeholders shown until the market overview has loaded. */
export function capitalFlowPlaceholders(): CapitalFlowGroup[] {
  return capitalFlowGroups.map(({ key, label, symbols }) => ({
    key,
    label,
    direction: 'neutral',
    strength: 0,
    sampleSize: 0,
    avgChangePct: null,
    avgVolumeRatio: null,
    flowScore: null,
    source: FLOW_SOURCE,
    instruments: symbols.map((symbol) => ({
      symbol,
      changePct: 0,
      volumeRatio: null,
      dollarVolume: null,
    })),
  }));
}

/** Returns null for an invalid entry. Missing fields come from the placeholder. */
export function normalizeCapitalFlowEntry(
  entry: Partial<CapitalFlowGroup> | undefined,
  placeholder: CapitalFlowGroup,
): CapitalFlowGroup | null {
  // An undefined entry fails this comparison too, so the code below can rely on having one.
  if (entry?.source !== FLOW_SOURCE) return null;
  const { direction } = entry;
  if (direction !== 'inflow' && direction !== 'outflow' && direction !== 'neutral') return null;

  // An instrument needs a symbol and a change, while its volume figures may be null.
  const instruments = (entry.instruments ?? [])
    .filter(({ symbol, changePct }) => textOr(symbol, '') && isFigure(changePct))
    .map(({ symbol, changePct, volumeRatio, dollarVolume }) => ({
      symbol: symbol.trim().toUpperCase(),
      changePct,
      volumeRatio: figureOrNull(volumeRatio),
      dollarVolume: figureOrNull(dollarVolume),
    }));
  // A strength of 1.7 becomes 1 and a sample size of 3.6 becomes 4. An empty instrument list gives
  // way to the placeholder's.
  return {
    key: textOr(entry.key, placeholder.key),
    label: textOr(entry.label, placeholder.label),
    direction,
    strength: clamp(figureOrNull(entry.strength) ?? 0, 0, 1),
    sampleSize: Math.max(0, Math.round(figureOrNull(entry.sampleSize) ?? 0)),
    avgChangePct: figureOrNull(entry.avgChangePct),
    avgVolumeRatio: figureOrNull(entry.avgVolumeRatio),
    flowScore: figureOrNull(entry.flowScore),
    source: FLOW_SOURCE,
    instruments: instruments.length > 0 ? instruments : placeholder.instruments,
  };
}
