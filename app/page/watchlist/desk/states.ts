/** The state of the home screen, one record per topic, and its initial values. */
import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { CodedText } from '../../../shared/coded-texts';
import type { Reduction } from '../../../shared/exit-cover';
import type { MarketBar } from '../../../shared/market-bars';
import type {
  RealtimeNewsBrief,
  RealtimeNewsItem,
  RealtimeNewsSetupStatus,
} from '../../../shared/realtime-news';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StockAnalysisProgress } from '../../ai-panels';
import type { AccountView, ApiSocket, DailyTradesView } from '../../foundation/api';
import type { PriceChartType } from '../../foundation/charts';
import type { CopilotAlert } from '../../foundation/copilot';
import type { SignalLogEntry } from '../../strategy-engine';
import type { OrderEditRequest, OrderPrefill } from '../../trading';
import type {
  AiChartAnnotation,
  BarSeries,
  ChartHoverData,
  DirectionProviderChoice,
  LiveStatus,
  StoredDirectionPrediction,
  StrategySubscriptionPair,
  VisibleChartBar,
  WatchlistItem,
} from '../types';

/** The watched symbols. Changed only through `list/`, which keeps `symbols` and `items` in sync. */
export interface ListState {
  /** In the order they were added. A new array only when a symbol is added or removed. */
  symbols: readonly string[];
  /** By symbol. A row is a new object only when a value in it has changed. */
  items: ReadonlyMap<string, WatchlistItem>;
  /** When each symbol was last added or removed, in ms since 1970; 0 or missing if unknown. */
  changedAt: ReadonlyMap<string, number>;
  selectedSymbol: string | null;
}

/** The connection for live data. */
export interface ConnectionState {
  /** Null before the screen has opened it. Reconnects by itself. */
  socket: ApiSocket | null;
  isConnected: boolean;
  /** Returns to `active` once the socket has reconnected. */
  feed: 'active' | 'paused' | 'restoring' | 'error';
  /** The user is idle: live data that is only displayed is paused. */
  isSavingData: boolean;
}

export const initialConnection: ConnectionState = {
  socket: null,
  isConnected: false,
  feed: 'active',
  isSavingData: false,
};

/** Whether rows, chart and comparison stream. Strategies and alerts always do. */
export function isFeedLive({ feed, isSavingData }: ConnectionState): boolean {
  return feed === 'active' && !isSavingData;
}

/** The status that rows show while no prices stream. */
export function idleStatusOf({ feed, isSavingData }: ConnectionState): LiveStatus {
  if (isSavingData) return 'idle';
  return feed === 'error' ? 'error' : 'connecting';
}

/** Why bars are missing. `unsupported`: no provider will ever have any for this symbol. */
export type ChartProblem = 'unsupported' | 'python-missing' | 'failed';

export interface ChartState {
  /** The user's choice. The chart may show another one: see `shown`. */
  barSize: string;
  type: PriceChartType;
  bars: MarketBar[];
  /** What `bars` contains; null while it loads. */
  shown: { symbol: string; barSize: string; mode: string } | null;
  isLoading: boolean;
  problem: ChartProblem | null;
  /** The trading day that is shown or loading; null before the first. */
  date: string | null;
  /** The last session is shown, without updates, until the next premarket opens. */
  isFrozen: boolean;
  liveStatus: LiveStatus;
  /** The provider that streams the chart's bars; null while unknown. */
  provider: string | null;
  lastRealtimeUpdate: string | null;
  hoveredBar: ChartHoverData | null;
  visibleBars: VisibleChartBar[];
  annotations: AiChartAnnotation[];
}

export const initialChart: ChartState = {
  barSize: '1 min',
  type: 'candle',
  bars: [],
  shown: null,
  isLoading: false,
  problem: null,
  date: null,
  isFrozen: false,
  liveStatus: 'idle',
  provider: null,
  lastRealtimeUpdate: null,
  hoveredBar: null,
  visibleBars: [],
  annotations: [],
};

/** A second symbol drawn over the chart. */
export interface ComparisonState {
  symbol: string | null;
  color: string;
  bars: MarketBar[];
  /** The close before the shown day, from which changes count. */
  previousClose: number | null;
  isLoading: boolean;
  /** Why there is no comparison; `same` if the chart shows that symbol already. */
  problem: ChartProblem | 'same' | null;
}

export const initialComparison: ComparisonState = {
  symbol: null,
  color: '#8b7cf8',
  bars: [],
  previousClose: null,
  isLoading: false,
  problem: null,
};

type PriceBySymbol = Readonly<Record<string, number>>;

export interface BrokerState {
  /** The last one loaded, kept while the broker can't be reached. */
  account: AccountView | null;
  isAccountLoading: boolean;
  accountError: CodedText | null;
  /** Consecutive failures to load the account; `since` in ms since 1970. */
  accountFailures: { count: number; since: number };
  trades: DailyTradesView | null;
  areTradesLoading: boolean;
  tradesError: CodedText | null;
  /** Orders that can still fill. */
  activeOrders: BrokerOrder[];
  cancelledOrderIds: ReadonlySet<OrderId>;
  /** Exits that are too large for what is left to close, with the quantity that fits. */
  leftoverExits: readonly Reduction[];
  /** Shown in the banner above the chart. */
  connectionError: CodedText | null;
  /** Live prices of all positions, on the watchlist or not, keyed by `canonicalSymbol`. */
  marketPrices: PriceBySymbol;
  previousCloses: PriceBySymbol;
  gatewayRestart: { isRunning: boolean; message: string | null; error: string | null };
}

export const initialBroker: BrokerState = {
  account: null,
  isAccountLoading: false,
  accountError: null,
  accountFailures: { count: 0, since: 0 },
  trades: null,
  areTradesLoading: false,
  tradesError: null,
  activeOrders: [],
  cancelledOrderIds: new Set(),
  leftoverExits: [],
  connectionError: null,
  marketPrices: {},
  previousCloses: {},
  gatewayRestart: { isRunning: false, message: null, error: null },
};

/** The user's strategies and alerts, the bars that they read, and their results. */
export interface StrategiesState {
  documents: ClientStrategyDocument[];
  /** Whether the server has sent them; until then, they are those of the last visit. */
  isPulled: boolean;
  /** Why the server can't read them. Those that it has read before go on. */
  documentsError: CodedText | null;
  alerts: CopilotAlert[];
  /** The live bars that the active strategies and alerts read. */
  strategyPairs: StrategySubscriptionPair[];
  strategyBars: BarSeries;
  /** One-minute bars of the selected symbol for other panels, whatever bar size the chart shows. */
  signalBars: MarketBar[];
  runs: ClientStrategyEvaluation[];
  /** The day's latest matches, orders and fired alerts, newest first. */
  signals: readonly SignalLogEntry[];
}

export const initialStrategies: StrategiesState = {
  documents: [],
  isPulled: false,
  documentsError: null,
  alerts: [],
  strategyPairs: [],
  strategyBars: {},
  signalBars: [],
  runs: [],
  signals: [],
};

/** The agents' direction predictions. */
export interface DirectionState {
  provider: DirectionProviderChoice;
  horizonMinutes: 5 | 10 | 15 | 30;
  /** As typed. */
  targetPercent: string;
  isLoading: boolean;
  failure: { message: string; httpStatus: number | null; details: string | null } | null;
  predictions: Readonly<Record<string, StoredDirectionPrediction>>;
}

export interface NewsState {
  items: RealtimeNewsItem[];
  brief: RealtimeNewsBrief | null;
  updatedAt: string | null;
  /** During the first load; later ones set `isRefreshing`. */
  isLoading: boolean;
  isRefreshing: boolean;
  /** Why the last request failed. */
  errorCode: string | null;
  setup: RealtimeNewsSetupStatus | null;
  isSetupBusy: boolean;
  publishers: { id: string; label: string }[];
  /** Empty for all publishers. */
  selectedPublisherId: string;
}

export const initialNews: NewsState = {
  items: [],
  brief: null,
  updatedAt: null,
  isLoading: false,
  isRefreshing: false,
  errorCode: null,
  setup: null,
  isSetupBusy: false,
  publishers: [],
  selectedPublisherId: '',
};

/** Which panels are open, and what is passed into them. Incrementing a key passes it again. */
export interface PanelsState {
  leftTab: 'watchlist' | 'portfolio';
  railTab: 'copilot' | 'snapshot' | 'orders';
  isRailCollapsed: boolean;
  copilotPrompt: { text: string; key: number } | null;
  strategyIntroKey: number;
  portfolioImportKey: number;
  orderToEdit: OrderEditRequest | null;
  orderPrefill: OrderPrefill | null;
  isStrategyLabOpen: boolean;
  isAnalysisOpen: boolean;
  analysisProgress: StockAnalysisProgress | null;
}

export const initialPanels: PanelsState = {
  leftTab: 'watchlist',
  railTab: 'copilot',
  isRailCollapsed: false,
  copilotPrompt: null,
  strategyIntroKey: 0,
  portfolioImportKey: 0,
  orderToEdit: null,
  orderPrefill: null,
  isStrategyLabOpen: false,
  isAnalysisOpen: false,
  analysisProgress: null,
};
