/** What the home screen remembers, one record a topic, as it is when the screen opens. */
import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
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

/** The watched symbols. Changed through `list/`, which keeps the two lists the same. */
export interface ListState {
  /** In the order in which they were added. Another list only when a symbol comes or goes. */
  symbols: readonly string[];
  /** By symbol. A row is another object only when something in it changed. */
  items: ReadonlyMap<string, WatchlistItem>;
  /** When each symbol was added or removed last, in ms since 1970; 0 or missing when unknown. */
  changedAt: ReadonlyMap<string, number>;
  selectedSymbol: string | null;
}

/** The road of the live data. */
export interface ConnectionState {
  /** Null before the screen has opened it. It comes back by itself when it is lost. */
  socket: ApiSocket | null;
  isConnected: boolean;
  /** Only a new connection makes it active again. */
  feed: 'active' | 'paused' | 'restoring' | 'error';
  /** Nobody looks: what only serves the eye pauses. */
  isSavingData: boolean;
}

export const newConnection: ConnectionState = {
  socket: null,
  isConnected: false,
  feed: 'active',
  isSavingData: false,
};

/** Whether rows, chart and comparison follow the market. Strategies and alerts always do. */
export function isFeedLive({ feed, isSavingData }: ConnectionState): boolean {
  return feed === 'active' && !isSavingData;
}

/** What the rows show while no price comes. */
export function idleStatusOf({ feed, isSavingData }: ConnectionState): LiveStatus {
  if (isSavingData) return 'idle';
  return feed === 'error' ? 'error' : 'connecting';
}

/** The selected symbol's day. */
export type ChartProblem = 'unsupported' | 'python-missing' | 'failed';

export interface ChartState {
  /** As the user chose it. What is shown may differ: see `shown`. */
  barSize: string;
  type: PriceChartType;
  bars: MarketBar[];
  /** What the bars are; null while they load. */
  shown: { symbol: string; barSize: string; mode: string } | null;
  isLoading: boolean;
  /** `unsupported`: there will never be bars of this symbol. */
  problem: ChartProblem | null;
  /** The trading day that is shown or loaded; null before the first. */
  date: string | null;
  /** The last session stands still until the next premarket opens. */
  isFrozen: boolean;
  liveStatus: LiveStatus;
  /** Who streams the chart's bars, once that is known. */
  provider: string | null;
  lastRealtimeUpdate: string | null;
  hoveredBar: ChartHoverData | null;
  visibleBars: VisibleChartBar[];
  annotations: AiChartAnnotation[];
}

export const newChart: ChartState = {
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

/** A second symbol over the chart. */
export interface ComparisonState {
  symbol: string | null;
  color: string;
  bars: MarketBar[];
  isLoading: boolean;
  error: string | null;
}

export const newComparison: ComparisonState = {
  symbol: null,
  color: '#8b7cf8',
  bars: [],
  isLoading: false,
  error: null,
};

type PriceBySymbol = Readonly<Record<string, number>>;

export interface BrokerState {
  /** The last that was read, also while the broker can't be reached. */
  account: AccountView | null;
  isAccountLoading: boolean;
  accountError: string | null;
  /** Reads that failed one after the other, the last one included; `since` in ms since 1970. */
  accountFailures: { count: number; since: number };
  trades: DailyTradesView | null;
  areTradesLoading: boolean;
  tradesError: string | null;
  /** Orders that may still trade. */
  activeOrders: BrokerOrder[];
  cancelledOrderIds: ReadonlySet<OrderId>;
  /** For the banner above the chart. */
  connectionError: string | null;
  /** Live prices of the positions, also of those that aren't watched. By `canonicalSymbol`. */
  marketPrices: PriceBySymbol;
  previousCloses: PriceBySymbol;
  gatewayRestart: { isRunning: boolean; message: string | null; error: string | null };
}

export const newBroker: BrokerState = {
  account: null,
  isAccountLoading: false,
  accountError: null,
  accountFailures: { count: 0, since: 0 },
  trades: null,
  areTradesLoading: false,
  tradesError: null,
  activeOrders: [],
  cancelledOrderIds: new Set(),
  connectionError: null,
  marketPrices: {},
  previousCloses: {},
  gatewayRestart: { isRunning: false, message: null, error: null },
};

/** The user's strategies and alerts, the bars that they read, and what came of them. */
export interface StrategiesState {
  documents: ClientStrategyDocument[];
  alerts: CopilotAlert[];
  /** The live bars that the active strategies and alerts read. */
  strategyPairs: StrategySubscriptionPair[];
  strategyBars: BarSeries;
  /** One-minute bars of the selected symbol for other panels, whatever the chart shows. */
  signalBars: MarketBar[];
  runs: ClientStrategyEvaluation[];
  /** The day's last matches, orders and fired alerts, newest first. */
  signals: readonly SignalLogEntry[];
}

export const newStrategies: StrategiesState = {
  documents: [],
  alerts: [],
  strategyPairs: [],
  strategyBars: {},
  signalBars: [],
  runs: [],
  signals: [],
};

/** Which way the selected symbol goes, as the agents think. */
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
  /** The first load; every later one refreshes. */
  isLoading: boolean;
  isRefreshing: boolean;
  error: string | null;
  errorCode: string | null;
  setup: RealtimeNewsSetupStatus | null;
  isSetupBusy: boolean;
  publishers: { id: string; label: string }[];
  /** Empty for all. */
  selectedPublisherId: string;
}

export const newNews: NewsState = {
  items: [],
  brief: null,
  updatedAt: null,
  isLoading: false,
  isRefreshing: false,
  error: null,
  errorCode: null,
  setup: null,
  isSetupBusy: false,
  publishers: [],
  selectedPublisherId: '',
};

/** Which panels are open, and what is on its way into them. A raised key hands it over again. */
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

export const newPanels: PanelsState = {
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
