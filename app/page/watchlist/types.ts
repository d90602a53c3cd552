/**
 * Records of the home screen. Times are ISO 8601 UTC, dates YYYY-MM-DD in Eastern Time, percentages
 * whole numbers of percent; null is what nobody has told yet.
 */
import type { SupportedBarSize } from '../../shared/bar-sizes';
import type {
  DirectionPredictionReply,
  DirectionProvider,
  DirectionVerdict,
} from '../../shared/direction-predictions';
import type { MarketBar } from '../../shared/market-bars';
import type { MarketDataMode } from '../../shared/market-data-providers';

export type LiveStatus = 'idle' | 'connecting' | 'streaming' | 'error';

/** Of whom a price comes, and how late. */
export interface QuoteSource {
  provider: string | null;
  dataMode: MarketDataMode | null;
  /** Seconds. */
  dataDelay: number | null;
}

/** What a provider may tell beside a price. */
export interface QuoteFields {
  quoteChange: number | null;
  quoteChangePercent: number | null;
  afterHoursChange: number | null;
  afterHoursChangePercent: number | null;
  regularMarketPrice: number | null;
  /** The session, as the provider words it: a number code, or a text such as "post". */
  marketHours: number | string | null;
}

/** One price on its way into a row. */
export interface QuoteUpdate {
  symbol: string;
  price: number;
  isoDate: string;
  /** Null for a tick: it tells no volume of its own. */
  volume: number | null;
  candidatePrevClose: number | null;
  realtimeSource: RealtimeSource;
  marketData: QuoteSource & QuoteFields;
}

/** A snapshot is a bar that was fetched, not streamed. */
export type RealtimeSource = 'bar' | 'tick' | 'snapshot';

/** How the last complete regular session ended; all null while that isn't known. */
export interface RegularSessionSummary {
  regularSessionPrice: number | null;
  regularSessionPreviousClose: number | null;
  regularSessionChange: number | null;
  regularSessionChangePercent: number | null;
  regularSessionDate: string | null;
}

/** A row of the list. */
export interface WatchlistItem extends RegularSessionSummary {
  /** Normalized, and once in the list. */
  symbol: string;
  lastPrice: number | null;
  /** Against a price that is at least two seconds older. */
  lastPriceDelta: number | null;
  previousClose: number | null;
  previousCloseDate: string | null;
  change: number | null;
  changePercent: number | null;
  /** Since the regular close; null outside extended hours. */
  afterHoursChange: number | null;
  afterHoursChangePercent: number | null;
  marketHours: QuoteFields['marketHours'];
  volume: number | null;
  lastUpdate: string | null;
  realtimeSource: RealtimeSource;
  status: LiveStatus;
  marketDataProvider: string | null;
  marketDataMode: MarketDataMode | null;
  marketDataDelay: number | null;
}

/** The symbol that the chart shows, from whichever source knows it best. */
export interface SelectedQuote extends QuoteSource {
  lastPrice: number | null;
  change: number | null;
  changePercent: number | null;
  previousClose: number | null;
  volume: number | null;
  lastUpdate: string | null;
  status: LiveStatus;
}

/** Live bars that strategies or alerts read. */
export interface StrategySubscriptionPair {
  symbol: string;
  barSize: SupportedBarSize;
}

/** Bars that strategies and alerts read, oldest first. */
export interface StrategySeries {
  bars: MarketBar[];
  /**
   * Before the history is `loaded`, the bars may be the few that came live. `empty`: the provider had
   * none, which is in doubt once there are live ones.
   */
  history: 'loading' | 'failed' | 'empty' | 'loaded';
  /** Why it failed. */
  error: string | null;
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
  /** Since the comparison's first bar. */
  comparisonValuePct: number | null;
}

export type VisibleChartBar = Pick<MarketBar, 'date' | 'open' | 'high' | 'low' | 'close'> & {
  volume: number | null;
};

/** What an analysis marks on the chart. */
export type AiChartAnnotation = { id: string; color: string; label: string } & (
  { kind: 'zone'; priceLow: number; priceHigh: number } | { kind: 'horizontal'; price: number }
);

export interface PendingPrediction {
  status: 'pending';
  predictionId: string;
  createdAt: string;
  expiresAt: string;
  expiresAtEt: string | null;
  /** When it was stored; it isn't counted down. */
  secondsRemaining: number;
}

/** What the price did. */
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
  /** Absent where the tool saw too little data to predict anything. */
  realtimeResolution?: PendingPrediction | ResolvedPrediction;
}

export type DirectionProviderChoice = DirectionProvider | 'both';
