/**
 * Records of the home screen. Times are ISO 8601 UTC, dates YYYY-MM-DD in Eastern Time, and
 * percentages in percent, not fractions. Null means unknown.
 */
import type { SupportedBarSize } from '../../shared/bar-sizes';
import type { CodedText } from '../../shared/coded-texts';
import type {
  DirectionPredictionReply,
  DirectionProvider,
  DirectionVerdict,
} from '../../shared/direction-predictions';
import type { MarketBar } from '../../shared/market-bars';
import type { MarketDataMode } from '../../shared/market-data-providers';

export type LiveStatus = 'idle' | 'connecting' | 'streaming' | 'error';

/** The provider of a price, and its delay. */
export interface QuoteSource {
  provider: string | null;
  dataMode: MarketDataMode | null;
  /** Seconds. */
  dataDelay: number | null;
}

/** What a provider may send along with a price. */
export interface QuoteFields {
  quoteChange: number | null;
  quoteChangePercent: number | null;
  afterHoursChange: number | null;
  afterHoursChangePercent: number | null;
  regularMarketPrice: number | null;
  /** The session as the provider names it: a numeric code, or a text such as "post". */
  marketHours: number | string | null;
  dayVolume: number | null;
}

/** A price for a row of the watchlist. */
export interface QuoteUpdate {
  symbol: string;
  price: number;
  isoDate: string;
  /** Of the one-minute bar; null for a tick or another bar. */
  volume: number | null;
  candidatePrevClose: number | null;
  realtimeSource: RealtimeSource;
  marketData: QuoteSource & QuoteFields;
}

/** A `snapshot` was fetched, not streamed. */
export type RealtimeSource = 'bar' | 'tick' | 'snapshot';

/** The last completed regular session; all null while unknown. */
export interface RegularSessionSummary {
  regularSessionPrice: number | null;
  regularSessionPreviousClose: number | null;
  regularSessionChange: number | null;
  regularSessionChangePercent: number | null;
  regularSessionDate: string | null;
}

export interface WatchlistItem extends RegularSessionSummary {
  /** Normalized, and unique in the list. */
  symbol: string;
  lastPrice: number | null;
  /** Change from a price that is at least two seconds older. */
  lastPriceDelta: number | null;
  previousClose: number | null;
  previousCloseDate: string | null;
  change: number | null;
  changePercent: number | null;
  /** Change since the regular close; null outside extended hours. */
  afterHoursChange: number | null;
  afterHoursChangePercent: number | null;
  marketHours: QuoteFields['marketHours'];
  /** Of the newest one-minute bar, as in backtests. */
  volume: number | null;
  /** Of the whole day, as far as the provider reports it. */
  dayVolume: number | null;
  lastUpdate: string | null;
  realtimeSource: RealtimeSource;
  status: LiveStatus;
  /** With the status `error`: why its prices stand still, in the provider's words. */
  problem?: string;
  /** Why its first price could not be loaded. */
  snapshotProblem?: string;
  marketDataProvider: string | null;
  marketDataMode: MarketDataMode | null;
  marketDataDelay: number | null;
}

/** The selected symbol's quote, merged from its row, its position and the chart. */
export interface SelectedQuote extends QuoteSource {
  lastPrice: number | null;
  change: number | null;
  changePercent: number | null;
  previousClose: number | null;
  volume: number | null;
  lastUpdate: string | null;
  status: LiveStatus;
}

/** Live bars that strategies or alerts subscribe to. */
export interface StrategySubscriptionPair {
  symbol: string;
  barSize: SupportedBarSize;
}

/** Bars that strategies and alerts read, oldest first. */
export interface StrategySeries {
  bars: MarketBar[];
  /**
   * Until it is `loaded`, the bars may be only the few that streamed in. `empty`: the provider had
   * no bars, which is doubtful once there are live ones.
   */
  history: 'loading' | 'failed' | 'empty' | 'loaded';
  /** Why loading the history failed. */
  error: CodedText | null;
  /** When the history was loaded last, in milliseconds since 1970. */
  loadedAt?: number;
  /** Whether its stream has failed since the last live price. */
  isInterrupted?: boolean;
}

/** By symbol, then by bar size. */
export type BarSeries = Readonly<Record<string, Readonly<Record<string, StrategySeries>>>>;

/** The bar under the pointer. */
export interface ChartHoverData {
  /** Jan 5, 2026, in Eastern Time. */
  date: string;
  /** HH:MM:SS, Eastern Time. */
  time: string;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
  changePercent: number | null;
  comparisonPrice: number | null;
  /** Change since the comparison's first bar, in percent. */
  comparisonValuePct: number | null;
}

export type VisibleChartBar = Pick<
  MarketBar,
  'date' | 'open' | 'high' | 'low' | 'close' | 'volume'
>;

/** A price zone or level that an analysis marks on the chart. */
export type AiChartAnnotation = { id: string; color: string; label: string } & (
  { kind: 'zone'; priceLow: number; priceHigh: number } | { kind: 'horizontal'; price: number }
);

export interface PendingPrediction {
  status: 'pending';
  predictionId: string;
  createdAt: string;
  expiresAt: string;
  expiresAtEt: string | null;
  /** As of when it was stored; not updated. */
  secondsRemaining: number;
}

/** What the price did until it touched a target or the prediction expired. */
export interface ResolvedPrediction extends Omit<PendingPrediction, 'status'> {
  status: 'resolved';
  actualVerdict: Exclude<DirectionVerdict, 'insufficient_data'>;
  matched: boolean;
  resolvedAt: string;
  resolvedAtEt: string | null;
  elapsedMs: number;
  priceAtResolution: number | null;
  firstTouchAt: string | null;
  firstTouchAtEt: string | null;
  firstTouchPrice: number | null;
  maxSeenPrice: number;
  minSeenPrice: number;
  sampledPointCount: number;
}

export interface StoredDirectionPrediction extends DirectionPredictionReply {
  /** Absent if the agent had too little data for a prediction. */
  realtimeResolution?: PendingPrediction | ResolvedPrediction;
}

export type DirectionProviderChoice = DirectionProvider | 'both';
