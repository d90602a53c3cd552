import type { MarketBar } from '../../../shared/market-bars';
import type { PriceChartType } from '../../foundation/charts';
import type { Store } from '../../foundation/store';
import type { DateRange } from './state/date-range';

export type ChartMode = 'historical' | 'realtime';
export type ChartLiveStatus = 'idle' | 'connecting' | 'streaming' | 'error';
export type IndicatorKey = 'vwap' | 'sma9' | 'sma20' | 'sma50' | 'ema9' | 'ema21' | 'bb' | 'rsi';
export type IndicatorFlags = Record<IndicatorKey, boolean>;

/** The parameters in the page's URL. An empty date means the last trading day before today. */
export interface ChartQuery {
  symbol: string;
  date: string;
  mode: ChartMode;
}

export interface ChartLiveConfig {
  symbol: string;
  barSize: string;
}

export interface ChartLiveSubscription extends ChartLiveConfig {
  /** Null until the server reports one. */
  provider: string | null;
}

/** Describes the displayed bars. Each load creates a new object; live updates keep it. */
export interface LoadedChartInfo {
  symbol: string;
  mode: 'historical' | 'live' | 'test' | 'aggregate';
  /** As returned by the server, which may differ from the request. */
  barSize: string;
  rthOnly?: boolean;
  range: DateRange;
  /** ISO 8601 time of the last price in these bars; null without bars and for daily bars. */
  lastPriceAt: string | null;
}

export interface CoverageNotice {
  title: string;
  detail: string;
}

/** The user's inputs. Dates are YYYY-MM-DD, and times are Eastern Time. */
export interface StudioControls {
  symbol: string;
  startDate: string;
  endDate: string;
  mode: ChartMode;
  barSize: string;
  rthOnly: boolean;
  chartType: PriceChartType;
  indicators: IndicatorFlags;
  liveDuration: string;
  /** HH:MM:SS. */
  secondsWindowStart: string;
  secondsWindowEnd: string;
  exportPanelOpen: boolean;
  /** HH:MM. Null until the user edits the field; only an edited time filters the export. */
  exportStartTime: string | null;
  exportEndTime: string | null;
}

export interface StudioState extends StudioControls {
  /** The upper bound of both dates. */
  today: string;
  /** Valid, in time order and one per second: see `filterValidBars`. Never mutated. */
  bars: MarketBar[];
  loadedInfo: LoadedChartInfo | null;
  loading: boolean;
  error: string | null;
  coverageNotice: CoverageNotice | null;
  liveConfig: ChartLiveConfig | null;
  liveStatus: ChartLiveStatus;
  /** ISO 8601 time of the last live price. */
  lastLiveUpdate: string | null;
}

export type StudioStore = Store<StudioState>;
