import type { Language } from './languages';
import type { StrategyContext, StrategySymbolSnapshot } from './strategy-context';

export const DIRECTION_VERDICTS = [
  'up_first',
  'down_first',
  'no_edge',
  'insufficient_data',
] as const;
export type DirectionProvider = 'codex' | 'claude';
export type DirectionContextMode = 'bars_only_ohlcv' | 'edge_signal_pack';
export type DirectionVerdict = (typeof DIRECTION_VERDICTS)[number];

/** The state of a symbol at one moment, as sent to direction predictions and the copilot. */
export interface DirectionContext {
  generatedAt: string;
  generatedAtEt: string;
  marketTimeZone: string;
  symbolSnapshot: Omit<StrategySymbolSnapshot, 'change'>;
  sessionContext: StrategyContext['session'];
  indicators: StrategyContext['indicators'];
  priceLevels: StrategyContext['priceLevels'];
  /** CSV with a header: the bars behind the indicators, with each bar's indicator values. */
  recentBarsCsv: string;
}

/** Asks which target the price reaches first. The body of POST `/api/ai/direction-prediction`. */
export interface DirectionPredictionRequest {
  symbol: string;
  /** Its `lastPrice` must be known. */
  context: DirectionContext;
  language?: Language;
  provider?: DirectionProvider;
  horizonMinutes: 5 | 10 | 15 | 30;
  /** Above 0, at most 10. */
  targetPercent: number;
  contextMode?: DirectionContextMode;
  customText?: string;
}

export interface DirectionPredictionReply {
  success: true;
  symbol: string;
  provider: DirectionProvider;
  model: string;
  language: Language;
  contextMode: DirectionContextMode;
  generatedAt: string;
  horizonMinutes: number;
  targetPercent: number;
  referencePrice: number;
  upTargetPrice: number;
  downTargetPrice: number;
  verdict: DirectionVerdict;
  /** Whole percentages that sum to 100. */
  probabilities: { upFirst: number; downFirst: number; noEdge: number };
  summaryText: string;
  evidenceLines: string[];
}
