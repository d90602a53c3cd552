/** What running Python strategies read: recent bars, and the broker's account. */
import type { BrokerPosition, DailyTradesSnapshot } from './broker-records';
import type { MarketBar } from './market-bars';

/** Deployments with the same four values share their bars. */
export interface StrategyFeedRequest {
  symbol: string;
  barSize: string;
  /** Calendar days. */
  lookbackDays: number;
  extendedHours: boolean;
}

/** The account at one moment: the positions include the fills of `trades`. */
export interface AccountReading {
  accountId: string | null;
  positions: Pick<BrokerPosition, 'symbol' | 'instrument' | 'position' | 'averageCost'>[];
  trades: Pick<
    DailyTradesSnapshot,
    | 'broker'
    | 'openOrders'
    | 'completedOrders'
    | 'unfilledOrders'
    | 'refusedOrders'
    | 'executions'
    | 'epochId'
  >;
}

export interface StrategyFeeds {
  /** Oldest first. Rejects when the source fails. */
  getBars: (request: StrategyFeedRequest) => Promise<MarketBar[]>;
  /** Returns null while no broker is set up, and rejects when it can't be read. */
  getAccount: () => Promise<AccountReading | null>;
}
