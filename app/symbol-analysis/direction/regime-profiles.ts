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

/**
 * A set of evidence groups together with its replay results. The numbers are null in
 * `generalPack`, which has no replay behind it.
 */
export interface ContextPack {
  /**
   * For a replayed pack, the group names joined by '+'.
   */
  name: string;
  /**
   * Each must be a key of `contextGroups`, or its description in the plan would be undefined. The
   * order is the order of priority.
   */
  groups: string[];
  /**
   * 'prompt_rules' marks the general pack; the replay rows use the other two.
   */
  method: 'weighted_knn' | 'no_edge_gate' | 'prompt_rules';
  /** Number of nearest neighbors. */
  topK: number | null;
  /**
   * From 0 to 100, not a fraction.
   */
  accuracyPct: number | null;
  /** Accuracy of always predicting the most frequent outcome. */
  baselinePct: number | null;
  /**
   * Accuracy minus baseline in percentage points, so 60.69 against 51.08 gives 9.61.
   */
  liftPct: number | null;
  testedSamples: number | null;
  note?: string;
}

/**
 * What the replays showed for one horizon and target. The lookup key holds only these two, so
 * `planForRegime` must compare `symbol` itself before it uses the profile.
 */
export interface RegimeProfile {
  symbol: string;
  horizonMinutes: number;
  targetPercent: number;
  source: string;
  /**
   * Used when the time bucket has no entry in `regimes`.
   */
  fallback: ContextPack;
  /** By time bucket. */
  regimes: Readonly<Record<string, ContextPack>>;
}

/** `samples` is the number of tested predictions. */
type ReplayRow = [
  time: string,
  groups: string,
  method: ContextPack['method'],
  topK: number,
  accuracyPct: number,
  baselinePct: number,
  samples: number,
];

/**
 * Each of these strings serves as the name of a pack and, split at '+', as its list of groups. A
 * misspelled part would compile, but find no description in `contextGroups`.
 */
const allGroups =
  'target_feasibility+tape_momentum+trend_location+volume_participation+levels+time_regime';
const target = 'target_feasibility';
const withTime = 'target_feasibility+time_regime';
const withLevels = 'target_feasibility+levels';
const withTrend = 'target_feasibility+trend_location';
const withMomentum = 'target_feasibility+tape_momentum';
const withVolume = 'target_feasibility+volume_participation';
/**
 * The only combination here without `target_feasibility`. It is used for 10 minutes in
 * `opening_15m`.
 */
const peers = 'trend_location+market_context';

/** The best evidence by horizon and time of day; `any` is used at all other times. */
const replays: Record<number, ReplayRow[]> = {
  5: [
    ['any', allGroups, 'no_edge_gate', 35, 60.69, 51.08, 2226],
    ['opening_5m', withTime, 'weighted_knn', 35, 60.14, 55.07, 315],
    ['opening_15m', target, 'weighted_knn', 75, 53.38, 44.84, 666],
    ['morning', withLevels, 'weighted_knn', 35, 49.17, 35.5, 1860],
    ['midday', withTrend, 'weighted_knn', 35, 67.1, 63.22, 1656],
    ['afternoon', withTrend, 'no_edge_gate', 75, 74.93, 73.49, 826],
    ['power_hour', withVolume, 'no_edge_gate', 75, 66.77, 63.32, 759],
  ],
  10: [
    ['any', withMomentum, 'weighted_knn', 75, 48.56, 32.89, 2195],
    ['opening_5m', withTime, 'weighted_knn', 35, 60.87, 55.07, 315],
    ['opening_15m', peers, 'weighted_knn', 35, 55.52, 44.84, 666],
    ['morning', withLevels, 'weighted_knn', 35, 46.22, 43.66, 1858],
    ['midday', withTrend, 'weighted_knn', 35, 51.58, 30.03, 1656],
    ['afternoon', withTrend, 'weighted_knn', 75, 53.89, 48.13, 826],
    ['power_hour', withMomentum, 'weighted_knn', 35, 52.76, 21.38, 690],
  ],
};

/**
 * Turns a row into a pack. The row called `any` must stay first in each horizon, since
 * `regimeProfiles` takes the first row as the fallback by its position and files the others under
 * their time. Rounding to two decimals removes the noise of the floating-point subtraction: 46.22
 * - 43.66 becomes exactly 2.56.
 */
function toPack([time, name, method, topK, accuracyPct, baselinePct, samples]: ReplayRow) {
  const pack: ContextPack = {
    name,
    groups: name.split('+'),
    method,
    topK,
    accuracyPct,
    baselinePct,
    testedSamples: samples,
    liftPct: Number((accuracyPct - baselinePct).toFixed(2)),
  };
  // Matches both `opening_5m` and `opening_15m`. Other packs have no `note` property at all.
  if (time.startsWith('opening')) pack.note = 'Opening-window rerun with one-minute samples.';
  return pack;
}

/** By horizon and target. */
export const regimeProfiles: Readonly<Record<string, RegimeProfile>> = Object.fromEntries(
  Object.entries(replays).map(([horizon, [any, ...others]]) => [
    `${horizon}m_0.5pct`,
    {
      symbol: 'SOXL',
      targetPercent: 0.5,
      source:
        'SOXL cache replay, 2026-01-30 to 2026-05-12, first-touch labels, rolling historical folds',
      horizonMinutes: Number(horizon),
      fallback: toPack(any!),
      regimes: Object.fromEntries(others.map((row) => [row[0], toPack(row)])),
    },
  ]),
);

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
