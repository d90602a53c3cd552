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

interface ReplayResult {
  topK: number;
  accuracyPct: number;
  baselinePct: number;
  testedSamples: number;
}

function pack(name: string, method: ContextPack['method'], result: ReplayResult): ContextPack {
  const liftPct = Number((result.accuracyPct - result.baselinePct).toFixed(2));
  return { name, groups: name.split('+'), method, ...result, liftPct };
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
    fallback: pack(allGroups, 'no_edge_gate', {
      topK: 35,
      accuracyPct: 60.69,
      baselinePct: 51.08,
      testedSamples: 2226,
    }),
    regimes: {
      opening_5m: {
        ...pack(withTime, 'weighted_knn', {
          topK: 35,
          accuracyPct: 60.14,
          baselinePct: 55.07,
          testedSamples: 315,
        }),
        note,
      },
      opening_15m: {
        ...pack('target_feasibility', 'weighted_knn', {
          topK: 75,
          accuracyPct: 53.38,
          baselinePct: 44.84,
          testedSamples: 666,
        }),
        note,
      },
      morning: pack(withLevels, 'weighted_knn', {
        topK: 35,
        accuracyPct: 49.17,
        baselinePct: 35.5,
        testedSamples: 1860,
      }),
      midday: pack(withTrend, 'weighted_knn', {
        topK: 35,
        accuracyPct: 67.1,
        baselinePct: 63.22,
        testedSamples: 1656,
      }),
      afternoon: pack(withTrend, 'no_edge_gate', {
        topK: 75,
        accuracyPct: 74.93,
        baselinePct: 73.49,
        testedSamples: 826,
      }),
      power_hour: pack('target_feasibility+volume_participation', 'no_edge_gate', {
        topK: 75,
        accuracyPct: 66.77,
        baselinePct: 63.32,
        testedSamples: 759,
      }),
    },
  },
  '10m_0.5pct': {
    ...soxlReplay,
    horizonMinutes: 10,
    fallback: pack(withMomentum, 'weighted_knn', {
      topK: 75,
      accuracyPct: 48.56,
      baselinePct: 32.89,
      testedSamples: 2195,
    }),
    regimes: {
      opening_5m: {
        ...pack(withTime, 'weighted_knn', {
          topK: 35,
          accuracyPct: 60.87,
          baselinePct: 55.07,
          testedSamples: 315,
        }),
        note,
      },
      opening_15m: {
        ...pack('trend_location+market_context', 'weighted_knn', {
          topK: 35,
          accuracyPct: 55.52,
          baselinePct: 44.84,
          testedSamples: 666,
        }),
        note,
      },
      morning: pack(withLevels, 'weighted_knn', {
        topK: 35,
        accuracyPct: 46.22,
        baselinePct: 43.66,
        testedSamples: 1858,
      }),
      midday: pack(withTrend, 'weighted_knn', {
        topK: 35,
        accuracyPct: 51.58,
        baselinePct: 30.03,
        testedSamples: 1656,
      }),
      afternoon: pack(withTrend, 'weighted_knn', {
        topK: 75,
        accuracyPct: 53.89,
        baselinePct: 48.13,
        testedSamples: 826,
      }),
      power_hour: pack(withMomentum, 'weighted_knn', {
        topK: 35,
        accuracyPct: 52.76,
        baselinePct: 21.38,
        testedSamples: 690,
      }),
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
