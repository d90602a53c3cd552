/*
 * Declares the shape of the workspace data that goes with a question to an agent, without any code
 * that runs. `WatchlistCopilotContext` is the whole, and the types before it are parts used in it.
 * Many members are picked from shared types, so a change there carries over to this contract. Null
 * stands for a value that is unknown or doesn't apply.
 */
import type { BrokerMeta, BrokerOrder, BrokerPosition } from '../../../shared/broker-records';
import type { DirectionContext } from '../../../shared/direction-predictions';
import type { MarketDataMode } from '../../../shared/market-data-providers';
import type { RealtimeNewsBrief } from '../../../shared/realtime-news';
import type { PriceChartType } from '../../foundation/charts';
import type { DayPhase } from '../../foundation/readouts';
import type { DailyTradeGroup } from '../../trading';
import type { ChartHoverData, LiveStatus, VisibleChartBar, WatchlistItem } from '../types';

/**
 * An order has either `quantity` or `notional`, which is why both are optional. The limit and stop
 * price are always present, and null if the order has none.
 */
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

/**
 * A price with its change, as an amount and in percent.
 */
interface Figures {
  price: number | null;
  change: number | null;
  changePercent: number | null;
}

/**
 * Account members that are a number or null; the record in `portfolio` is built from these names.
 */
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
  | 'dailyUnrealizedPnL'
  | 'dollarRate';

/**
 * The workspace data sent along with a question to an agent. The server reads it by these names.
 */
export interface WatchlistCopilotContext {
  /**
   * ISO 8601, in UTC.
   */
  generatedAt: string;
  marketSession: {
    /** As in the header. */
    phase: DayPhase;
    /**
     * Date and time in New York followed by "ET", such as "2026-03-02 17:30:00 ET".
     */
    nowEt: string;
    /** Only during the regular session. */
    minutesUntilClose: number | null;
  };
  /**
   * Null if no symbol is selected; then no order counts as one of the selected symbol.
   */
  selectedSymbol: string | null;
  chart: {
    /**
     * Applies to `visibleBars` from a chart, not to `recentBars`, which are one-minute bars.
     */
    barSize: string;
    chartType: PriceChartType;
    lastRealtimeUpdate: string | null;
    loading: boolean;
    hoveredBar: ChartHoverData | null;
    /**
     * The last of `recentBars`, or null if there are none.
     */
    latestBar: VisibleChartBar | null;
    /**
     * At most 160, ending with the newest; one-minute bars if no chart has reported any.
     */
    visibleBars: VisibleChartBar[];
    recentBars: VisibleChartBar[];
    aiDirectionContext:
      | (Omit<DirectionContext, 'symbolSnapshot' | 'sessionContext'> & {
          /**
           * Can only be undefined, so that JSON omits it; the quote is stated in `watchlist`.
           */
          symbolSnapshot?: undefined;
          /**
           * Partial because the estimates of phase and time are removed. `marketSession` states
           * these.
           */
          sessionContext: Partial<DirectionContext['sessionContext']>;
        })
      | null;
  };
  marketData: {
    /**
     * The status of the chart's data. `selectedSymbolStatus` is that of the selected symbol's
     * quote, and the two can differ.
     */
    liveStatus: LiveStatus;
    lastRealtimeUpdate: string | null;
    selectedSymbolStatus: LiveStatus;
    selectedSymbolProvider: string | null;
    selectedSymbolMode: MarketDataMode | null;
    selectedSymbolDelay: number | null;
  };
  /** The figures that the rows show. */
  watchlist: (Pick<
    WatchlistItem,
    | 'symbol'
    | 'lastPrice'
    | 'change'
    | 'changePercent'
    | 'lastUpdate'
    | 'status'
    | 'realtimeSource'
    | 'marketDataProvider'
    | 'marketDataMode'
    | 'marketDataDelay'
  > & {
    /** The price from which the change is measured; for a pair, its price at midnight in New York. */
    previousClose: number | null;
    /** The price since the close, with its change from the close. */
    extendedHours: Figures | null;
    /** Of the whole day, never of a bar. */
    volume: number | null;
  })[];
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
  > & {
    quantity: number;
    /**
     * Whether the position is in the selected symbol.
     */
    selected: boolean;
    /**
     * For shares bought today, counted from the purchase rather than from the previous close.
     */
    dailyPnL: number | null;
    dailyPnLPercent: number | null;
  })[];
  /**
   * `active` holds all active orders, so those of the selected symbol appear in both lists.
   */
  orders: { selectedSymbol: OrderInContext[]; active: OrderInContext[] };
  /** What was bought and sold today, one entry an order. Null while unknown. */
  tradesToday:
    | (Pick<
        DailyTradeGroup,
        'symbol' | 'instrument' | 'action' | 'quantity' | 'avgPrice' | 'commission' | 'realizedPnL'
      > & { timeEt: string | null })[]
    | null;
  strategy: {
    /**
     * At most 12, only from client strategies and for the selected symbol.
     */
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
      /**
       * The first target, `tp1`, of the signal.
       */
      target: number | null;
      vwap: number | null;
      strategyName: string | null;
      /**
       * The signal's summary or, without one, its reason.
       */
      summary: string | null;
    }[];
    /**
     * At most 12, of any symbol.
     */
    activeRuns: {
      strategyId: string;
      strategyName?: string;
      symbol: string;
      status?: string;
      runScope: string | null;
      executionMode: string | null;
      /**
       * Null until there is a report, so it must not be read as "no match".
       */
      matched: boolean | null;
      signal: string | null;
      /**
       * An error takes precedence, then what the run waits for, then the summary of the result.
       */
      summary: string | null;
      evaluationKey: string | null;
    }[];
  };
  news: {
    updatedAt: string | null;
    /**
     * The newest time of all items, including omitted ones, so it can be older than the window.
     */
    latestItemAt: string | null;
    freshnessWindowHours: number;
    /**
     * Counts items outside the window or without a time, not fresh ones beyond the limit of eight.
     */
    omittedStaleItemCount: number;
    /**
     * Null if no item is fresh, even if a brief exists.
     */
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
