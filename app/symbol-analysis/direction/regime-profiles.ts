/**
 * The evidence that predicted directions best at each time of day, according to replays of recorded
 * markets. Accuracies are percentages of correct predictions.
 */

/** Descriptions of the evidence groups for the model. */
export const contextGroups: Readonly<Record<string, string>> = {
  target_feasibility: 'target vs ATR, recent range, realized volatility, and projected move',
  tape_momentum: '1-20 bar returns, directional bar counts, RSI level, and RSI change',
  trend_location: 'price vs VWAP/EMAs plus rolling range location',
  volume_participation: 'current and recent volume ratio, volume z-score, and directional volume',
  levels: 'distance to previous close, premarket, session, and opening-range levels',
  time_regime: 'minutes since open and intraday bucket',
  market_context: 'peer-market alignment from QQQ, SMH, SOXX, and NVDA when available',
};

export interface ContextPack {
  name: string;
  groups: string[];
  method: 'weighted_knn' | 'no_edge_gate' | 'prompt_rules';
  /** Number of nearest neighbors. */
  topK: number | null;
  accuracyPct: number | null;
  /** Accuracy of always predicting the most frequent outcome. */
  baselinePct: number | null;
  liftPct: number | null;
  testedSamples: number | null;
  note?: string;
}

export interface RegimeProfile {
  symbol: string;
  horizonMinutes: number;
  targetPercent: number;
  source: string;
  fallback: ContextPack;
  /** By time bucket. */
  regimes: Readonly<Record<string, ContextPack>>;
}

type Figures = [topK: number, accuracy: number, baseline: number, lift: number, samples: number];

function pack(name: string, method: ContextPack['method'], figures: Figures): ContextPack {
  const [topK, accuracyPct, baselinePct, liftPct, testedSamples] = figures;
  const groups = name.split('+');
  return { name, groups, method, topK, accuracyPct, baselinePct, liftPct, testedSamples };
}

const note = 'Opening-window rerun with one-minute samples.';
const soxlReplay = {
  symbol: 'SOXL',
  targetPercent: 0.5,
  source:
    'SOXL cache replay, 2026-01-30 to 2026-05-12, first-touch labels, rolling historical folds',
};
const allGroups =
  'target_feasibility+tape_momentum+trend_location+volume_participation+levels+time_regime';
const withTime = 'target_feasibility+time_regime';
const withLevels = 'target_feasibility+levels';
const withTrend = 'target_feasibility+trend_location';
const withMomentum = 'target_feasibility+tape_momentum';

export const regimeProfiles: Readonly<Record<string, RegimeProfile>> = {
  '5m_0.5pct': {
    ...soxlReplay,
    horizonMinutes: 5,
    fallback: pack(allGroups, 'no_edge_gate', [35, 60.69, 51.08, 9.61, 2226]),
    regimes: {
      opening_5m: { ...pack(withTime, 'weighted_knn', [35, 60.14, 55.07, 5.07, 315]), note },
      opening_15m: {
        ...pack('target_feasibility', 'weighted_knn', [75, 53.38, 44.84, 8.54, 666]),
        note,
      },
      morning: pack(withLevels, 'weighted_knn', [35, 49.17, 35.5, 13.67, 1860]),
      midday: pack(withTrend, 'weighted_knn', [35, 67.1, 63.22, 3.88, 1656]),
      afternoon: pack(withTrend, 'no_edge_gate', [75, 74.93, 73.49, 1.44, 826]),
      power_hour: pack(
        'target_feasibility+volume_participation',
        'no_edge_gate',
        [75, 66.77, 63.32, 3.45, 759],
      ),
    },
  },
  '10m_0.5pct': {
    ...soxlReplay,
    horizonMinutes: 10,
    fallback: pack(withMomentum, 'weighted_knn', [75, 48.56, 32.89, 15.67, 2195]),
    regimes: {
      opening_5m: { ...pack(withTime, 'weighted_knn', [35, 60.87, 55.07, 5.8, 315]), note },
      opening_15m: {
        ...pack('trend_location+market_context', 'weighted_knn', [35, 55.52, 44.84, 10.68, 666]),
        note,
      },
      morning: pack(withLevels, 'weighted_knn', [35, 46.22, 43.66, 2.56, 1858]),
      midday: pack(withTrend, 'weighted_knn', [35, 51.58, 30.03, 21.55, 1656]),
      afternoon: pack(withTrend, 'weighted_knn', [75, 53.89, 48.13, 5.76, 826]),
      power_hour: pack(withMomentum, 'weighted_knn', [35, 52.76, 21.38, 31.38, 690]),
    },
  },
};

/** Used for symbols, horizons and targets without a replay. */
export const generalPack: ContextPack = {
  name: 'general_realtime_edge_pack',
  groups: [
    'target_feasibility',
    'trend_location',
    'tape_momentum',
    'volume_participation',
    'levels',
  ],
  method: 'prompt_rules',
  topK: null,
  accuracyPct: null,
  baselinePct: null,
  liftPct: null,
  testedSamples: null,
};
