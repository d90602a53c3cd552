import type { BrokerMeta, BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { DirectionContext } from '../../../shared/direction-predictions';
import type { MarketDataMode } from '../../../shared/market-data-providers';
import type { RealtimeNewsBrief } from '../../../shared/realtime-news';
import type { PriceChartType } from '../../foundation/charts';
import type { ChartHoverData, LiveStatus, VisibleChartBar, WatchlistItem } from '../types';

type OrderInContext = Pick<
  BrokerOrder,
  | 'orderId'
  | 'symbol'
  | 'instrument'
  | 'action'
  | 'orderType'
  | 'status'
  | 'filled'
  | 'remaining'
  | 'tif'
  | 'outsideRth'
  | 'orderTime'
  | 'execTime'
> & { quantity?: number; notional?: number; limitPrice: number | null; stopPrice: number | null };

type AccountFigure =
  | 'netLiquidation'
  | 'priorDayNetLiquidation'
  | 'buyingPower'
  | 'cashBalance'
  | 'availableFunds'
  | 'excessLiquidity'
  | 'realizedPnL'
  | 'unrealizedPnL'
  | 'dailyPnL'
  | 'dailyRealizedPnL'
  | 'dailyUnrealizedPnL';

/**
 * The workspace data sent along with a question to an agent. The server reads it by these names.
 */
export interface WatchlistCopilotContext {
  generatedAt: string;
  selectedSymbol: string | null;
  chart: {
    barSize: string;
    chartType: PriceChartType;
    lastRealtimeUpdate: string | null;
    loading: boolean;
    hoveredBar: ChartHoverData | null;
    latestBar: VisibleChartBar | null;
    visibleBars: VisibleChartBar[];
    recentBars: VisibleChartBar[];
    aiDirectionContext: DirectionContext | null;
  };
  marketData: {
    liveStatus: LiveStatus;
    lastRealtimeUpdate: string | null;
    selectedSymbolStatus: LiveStatus;
    selectedSymbolProvider: string | null;
    selectedSymbolMode: MarketDataMode | null;
    selectedSymbolDelay: number | null;
  };
  watchlist: Pick<
    WatchlistItem,
    | 'symbol'
    | 'lastPrice'
    | 'previousClose'
    | 'change'
    | 'changePercent'
    | 'volume'
    | 'lastUpdate'
    | 'status'
    | 'realtimeSource'
    | 'marketDataProvider'
    | 'marketDataMode'
    | 'marketDataDelay'
  >[];
  portfolio:
    | ({ [Field in keyof BrokerMeta]: BrokerMeta[Field] | null } & Record<
        AccountFigure,
        number | null
      > & { accountId: string | null; baseCurrency: string | null; error: string | null })
    | { error: string }
    | null;
  positions: (Pick<
    BrokerPosition,
    | 'symbol'
    | 'instrument'
    | 'marketPrice'
    | 'marketValue'
    | 'averageCost'
    | 'unrealizedPnL'
    | 'realizedPnL'
    | 'account'
    | 'openTime'
  > & { quantity: number; selected: boolean })[];
  orders: { selectedSymbol: OrderInContext[]; active: OrderInContext[] };
  strategy: {
    selectedSignals: {
      /** Milliseconds since 1970. */
      timestamp: number;
      /** HH:MM:SS, Eastern Time. */
      time: string;
      symbol: string;
      side: string;
      type: string;
      entry: number | null;
      stop: number | null;
      target: number | null;
      vwap: number | null;
      strategyName: string | null;
      summary: string | null;
    }[];
    activeRuns: {
      strategyId: string;
      strategyName?: string;
      symbol: string;
      status?: string;
      runScope: string | null;
      executionMode: string | null;
      matched: boolean | null;
      signal: string | null;
      summary: string | null;
      evaluationKey: string | null;
    }[];
  };
  news: {
    updatedAt: string | null;
    latestItemAt: string | null;
    freshnessWindowHours: number;
    omittedStaleItemCount: number;
    brief: RealtimeNewsBrief | null;
    items: {
      id: string;
      sourceName: string;
      provider: string;
      title: string;
      titleHe: string;
      summary: string;
      summaryHe: string;
      publishedAtUtc: string | null;
      ingestedAtUtc: string | null;
      url: string | null;
    }[];
  };
}
