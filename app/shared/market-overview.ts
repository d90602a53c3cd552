/** The market overview behind Today's Market. Changes named `…Pct` are percentages. */
import type { ScannerReplyMeta } from './scanner';

export interface OverviewIndex {
  symbol: string;
  label: string;
  value: number;
  changePct: number;
}

export interface MarketBreadth {
  advancingPct: number;
  advancing: number;
  declining: number;
  /** Names the sample. */
  source: string;
  /** Set before the open, when all other figures are still those of the last session. */
  session?: 'premarket' | undefined;
}

/** Price and volume of sector ETFs, as a proxy for where money is going. */
export interface CapitalFlowGroup {
  key: string;
  label: string;
  direction: 'inflow' | 'outflow' | 'neutral';
  /** 0 to 1. */
  strength: number;
  sampleSize: number;
  avgChangePct: number | null;
  avgVolumeRatio: number | null;
  flowScore: number | null;
  source: 'ETF_PRICE_VOLUME_PROXY';
  instruments: {
    symbol: string;
    changePct: number;
    volumeRatio: number | null;
    dollarVolume: number | null;
  }[];
}

export interface MacroQuote {
  key: string;
  label: string;
  /** "yield" for a rate in percent, else "price". */
  format: string;
  value: number;
  change: number;
  changePct: number;
  /** Before the open, oil or gold already have today's prices, and the indices don't. */
  pricedAt?: string | null;
}

export interface SectorQuote {
  symbol: string;
  label: string;
  changePct: number;
  change5dPct?: number | null;
  volumeRatio?: number | null;
}

/** Five-minute closes of the latest session. */
export interface PulseSeries {
  symbol: string;
  label: string;
  prevClose: number | null;
  points: { t: string; c: number }[];
}

export interface IntradayPulse {
  series: PulseSeries[];
}

export interface BreadthSample {
  t: string;
  advancingPct: number;
  advancing: number;
  declining: number;
  session: string | null;
}

/** Today's samples, and the close of the latest earlier day, if it was sampled. Dates are ET. */
export interface BreadthTrend {
  date: string;
  samples: BreadthSample[];
  previous: { date: string; advancingPct: number } | null;
}

/** The reply of GET `/api/market/overview`. */
export interface MarketOverviewReply extends ScannerReplyMeta {
  success: boolean;
  mode: 'market-overview';
  /** The time of the index quotes. Before the open it is the close of the last session. */
  pricedAt: string | null;
  indices: OverviewIndex[];
  capitalFlow: CapitalFlowGroup[];
  macro: MacroQuote[];
  sectors: SectorQuote[];
  breadth: MarketBreadth | null;
  intradayPulse: IntradayPulse | null;
  breadthTrend: BreadthTrend | null;
  marketSession: string | null;
}
