import type { MarketBar, MarketTick } from './market-bars';
import type { MarketDataProviderId, MarketDataSource } from './market-data-providers';

/** Subscribes to, or unsubscribes from, the live bars of one symbol and bar size. */
export interface LiveBarsRequest {
  symbol: string;
  barSize: string;
}

/** The source that serves a live subscription. */
export interface LiveBarsSource extends MarketDataSource {
  /** The providers considered, in order of preference. */
  fallbackChain: MarketDataProviderId[];
}

export type LiveBarsSubscribeAck =
  ({ success: true } & LiveBarsSource) | { success: false; error: string };

export type LiveBarsUnsubscribeAck = { success: true } | { success: false; error: string };

export interface LiveBarEvent extends MarketDataSource {
  symbol: string;
  /** Exactly as subscribed. */
  barSize: string;
  bar: MarketBar;
  /** False while the bar is still forming. */
  isFinal: boolean;
}

export interface LiveTickEvent extends MarketDataSource {
  symbol: string;
  barSize: string;
  /** Whether the same update is also included in the bars. */
  aggregateBar: boolean;
  tick: MarketTick;
}

export type LiveBarStatus = 'connecting' | 'streaming' | 'idle' | 'error' | 'stopped';

/** Has no source when a subscription couldn't be renewed. */
export interface LiveBarStatusEvent extends Partial<MarketDataSource> {
  symbol: string;
  barSize: string;
  status: LiveBarStatus;
  /** Only with the status `error`. */
  error?: string;
  /** The previous provider. Only set when the subscription switches to another one. */
  fallbackFrom?: MarketDataProviderId;
  fallbackChain?: MarketDataProviderId[];
}

/** Emitted for every price that reaches the server, for fills and mark-to-market valuation. */
export interface MarketPriceEvent extends MarketDataSource {
  symbol: string;
  price: number;
  /** ISO 8601 UTC. */
  timestamp: string;
  previousClose: number | null;
  source: 'tick' | 'bar';
}
