/** What the brokers promise the rest of the server. Their answers travel as `shared/broker-records`. */
import type {
  AccountReply,
  BrokerActionResult,
  BrokerHealth,
  BrokerId,
  BrokerMeta,
  BrokerSubmitResult,
  DailyTradesReply,
} from '../shared/broker-records';
import type { MarketPriceEvent } from '../shared/live-bars';
import type { ManualOrderPayload } from '../shared/manual-orders';
import type { BROKER_CATALOG } from './catalog';

/** The settings of one moment. They change while the app runs, so nobody keeps them. */
export interface BrokerConfig {
  /** Serves every request that names no broker. */
  activeBroker: BrokerId;
  providers: typeof BROKER_CATALOG;
  /** `BROKER_PROFILE` names no known broker, so `activeBroker` is only the fallback. */
  isProfileInvalid: boolean;
  ib: IbBrokerConfig;
  alpaca: AlpacaBrokerConfig;
  simulation: SimulationBrokerConfig;
}

interface BrokerAccess {
  tradingMode: 'paper' | 'live';
  paper: boolean;
  /** Names of the settings without which the broker can't be reached. */
  missingCredentials: string[];
}

export interface IbBrokerConfig extends BrokerAccess {
  port: number | null;
}

export interface AlpacaBrokerConfig extends BrokerAccess {
  baseUrl: string;
  /** Empty when missing, like the secret. */
  apiKeyId: string;
  apiSecretKey: string;
  /** The user has agreed to orders with real money. */
  liveTradingAcknowledged: boolean;
}

export interface SimulationBrokerConfig {
  /** Dollars; 0 or more. */
  startingCash: number;
  /** Buying power for each dollar of equity; at least 1. */
  buyingPowerMultiplier: number;
  /** Dollars; 0 or more. */
  commissionPerShare: number;
  /** Hundredths of a percent by which each fill is worse than the market; 0 or more. */
  slippageBps: number;
  /** The first use of the account in each run of the server begins it anew. */
  resetOnStart: boolean;
}

/** New terms of an order, as the caller sent them: each broker reads them by its own rules. */
export interface OrderChange {
  /** The trigger of a stop order, the limit of any other. */
  price?: unknown;
  quantity?: unknown;
}

/** One broker. Its calls fail with a message that the user can read. */
export interface BrokerProvider {
  readonly id: BrokerId;
  readonly label: string;
  /** Answers at once: it looks at settings and at what is known, never at the network. */
  health(config: BrokerConfig): BrokerHealth;
  getPositions(config: BrokerConfig): Promise<AccountReply>;
  getOrders(config: BrokerConfig): Promise<DailyTradesReply>;
  getDailyTrades(config: BrokerConfig): Promise<DailyTradesReply>;
  submitOrder(payload: ManualOrderPayload, config: BrokerConfig): Promise<BrokerSubmitResult>;
  cancelOrder(orderId: string, config: BrokerConfig): Promise<BrokerActionResult>;
  modifyOrder(
    orderId: string,
    change: OrderChange,
    config: BrokerConfig,
  ): Promise<BrokerActionResult>;
}

/** Each operation adds fields of its own. */
export interface SimulationReply extends BrokerMeta {
  success: true;
}

/** Which fills of the simulation are listed: texts as the caller sent them, or nothing. */
export interface SimulationHistoryFilters {
  date?: unknown;
  month?: unknown;
  symbol?: unknown;
}

/** The demo account can do more than a real one. Its payloads are read and checked by it. */
export interface SimulationProvider extends BrokerProvider {
  /**
   * Every price that reaches the server, whichever broker is active: thousands a second, too many to
   * read the settings for each.
   */
  onMarketPrice(event: MarketPriceEvent, getConfig: () => BrokerConfig): Promise<void>;
  reset(config: BrokerConfig, reason: string): Promise<SimulationReply>;
  importPortfolio(payload: unknown, config: BrokerConfig): Promise<SimulationReply>;
  removePositions(payload: unknown, config: BrokerConfig): Promise<SimulationReply>;
  setCashBalance(payload: unknown, config: BrokerConfig): Promise<SimulationReply>;
  getState(config: BrokerConfig): Promise<SimulationReply>;
  getHistory(filters: SimulationHistoryFilters, config: BrokerConfig): Promise<SimulationReply>;
}
