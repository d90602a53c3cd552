import type {
  AccountReply,
  BrokerActionResult,
  BrokerId,
  BrokerStatusReport,
  BrokerSubmitResult,
  DailyTradesReply,
} from '../shared/broker-records';
import { createLogger } from '../platform/logger';
import { codedText } from '../shared/coded-texts';
import { AppError, errorMessage } from '../shared/errors';
import type { MarketPriceEvent } from '../shared/live-bars';
import type { ManualOrderPayload } from '../shared/manual-orders';
import { canonicalSymbol } from '../shared/symbols';
import { readText } from '../shared/value-readers';
import { readBrokerMeta } from './broker-meta';
import { getBrokerConfig } from './config';
import { assertChangeFits, assertStillHeld, assertStopLossFits } from './exit-size';
import { keepStops } from './exits/keep-stops';
import { assertActive, openAccount, type OpenAccount } from './open-account';
import { createTurns } from './turns';
import type { BrokerConfig, BrokerProvider, OrderChange, SimulationProvider } from './types';
import { watchBroker, type ProtectionWatch } from './watched-broker';

const logger = createLogger('SimulationBroker');

/** In the order of the status report. */
export interface BrokerProviders {
  ib?: BrokerProvider;
  alpaca?: BrokerProvider;
  simulation?: SimulationProvider;
}

export interface BrokerRouterOptions {
  providers: BrokerProviders;
  getConfig?: () => BrokerConfig;
  /** Throws while the settings, which name the active broker, can't be read. */
  assertSettings?: () => void;
  protection?: ProtectionWatch;
  now?: () => number;
}

/** What a request names, unvalidated. */
export interface BrokerChoice {
  /** Defaults to the active broker. */
  broker?: unknown;
  /** An `AccountName`. While another account is active, nothing is sent, changed or cancelled. */
  account?: unknown;
}

const noWatch: ProtectionWatch = {
  followOrders: (reply) => reply,
  followPositions: () => undefined,
  followSubmission: () => () => undefined,
  displace: () => [],
};

/**
 * Routes every call to a broker. It caches no settings, so changes apply from the next call, and it
 * passes results and errors through unchanged. Orders, changes and cancels in one symbol take turns.
 */
export class BrokerRouter {
  private readonly options: Required<BrokerRouterOptions>;
  private readonly runInTurn: ReturnType<typeof createTurns>;
  /** By broker and order id. An order that no reading has shown yet needs no turn. */
  private readonly symbolsOfOrders = new Map<string, string>();
  private toldPriceFailure = '';

  constructor({
    providers,
    getConfig = getBrokerConfig,
    assertSettings = () => undefined,
    protection = noWatch,
    now = Date.now,
  }: BrokerRouterOptions) {
    this.options = { providers, getConfig, assertSettings, protection, now };
    this.runInTurn = createTurns(now);
  }

  private select<Id extends BrokerId>(id: Id, config: BrokerConfig) {
    const { providers } = this.options;
    const provider = Object.hasOwn(providers, id) ? providers[id] : undefined;
    if (!provider) throw new AppError(`Unknown broker provider: ${id}`);
    const { configured, available, error } = provider.health(config);
    if (!configured) {
      throw new AppError(codedText('BROKER_NOT_SET_UP'));
    }
    if (!available) throw new AppError(error || `${provider.label} is unavailable.`);
    return provider;
  }

  /** Returns the lower-case broker id of a request, which may be unknown. */
  nameBroker({ broker }: BrokerChoice = {}, config = this.options.getConfig()): string {
    return readText(broker).trim().toLowerCase() || config.activeBroker;
  }

  private resolve(choice: BrokerChoice): [BrokerProvider, BrokerConfig] {
    const { getConfig, protection } = this.options;
    const config = getConfig();
    const provider = this.select(this.nameBroker(choice, config) as BrokerId, config);
    return [watchBroker(provider, protection), config];
  }

  /** A typo such as "sim" must not trade at the fallback broker, perhaps with real money. */
  private resolveForTrading(choice: BrokerChoice): [BrokerProvider, BrokerConfig] {
    this.options.assertSettings();
    if (this.options.getConfig().isProfileInvalid && !readText(choice.broker).trim()) {
      throw new AppError('BROKER_PROFILE must be ib, alpaca or simulation.');
    }
    return this.resolve(choice);
  }

  providerStatus(): BrokerStatusReport {
    const config = this.options.getConfig();
    const providers = Object.values(this.options.providers).map((provider: BrokerProvider) =>
      provider.health(config),
    );
    const active = providers.find(({ id }) => id === config.activeBroker);
    const { tradingMode, paper } = active ?? readBrokerMeta(config.activeBroker, config);
    return {
      success: true,
      activeBroker: config.activeBroker,
      tradingMode,
      paper,
      providers,
      timestamp: new Date(this.options.now()).toISOString(),
    };
  }

  async getPositions(choice: BrokerChoice = {}): Promise<AccountReply> {
    const [provider, config] = this.resolve(choice);
    return provider.getPositions(config);
  }

  async getOrders(choice: BrokerChoice = {}): Promise<DailyTradesReply> {
    const [provider, config] = this.resolve(choice);
    return this.noteOrders(provider, await provider.getOrders(config));
  }

  async getDailyTrades(choice: BrokerChoice = {}): Promise<DailyTradesReply> {
    const [provider, config] = this.resolve(choice);
    return this.noteOrders(provider, await provider.getDailyTrades(config));
  }

  private noteOrders({ id }: BrokerProvider, reply: DailyTradesReply): DailyTradesReply {
    for (const { orderId, symbol } of (reply.success && reply.openOrders) || []) {
      this.symbolsOfOrders.set(`${id} ${orderId}`, symbol);
    }
    return reply;
  }

  /** Runs a task of several steps in one symbol, which nothing else trades meanwhile. */
  async takeTurn<Result>(
    symbol: string,
    choice: BrokerChoice,
    task: (account: OpenAccount) => Promise<Result>,
  ): Promise<Result> {
    const [provider, config] = this.resolveForTrading(choice);
    return this.runInTurn(`${provider.id} ${canonicalSymbol(symbol)}`, async () => {
      await assertActive(choice.account, provider, config);
      return task(openAccount(provider, config));
    });
  }

  /** Waits for the turn of the order's symbol. */
  private async changeOrder(
    orderId: string,
    choice: BrokerChoice,
    change: (provider: BrokerProvider, config: BrokerConfig) => Promise<BrokerActionResult>,
  ): Promise<BrokerActionResult> {
    const [provider, config] = this.resolveForTrading(choice);
    const symbol = this.symbolsOfOrders.get(`${provider.id} ${orderId}`);
    const task = async () => {
      await assertActive(choice.account, provider, config);
      return change(provider, config);
    };
    return symbol ? this.runInTurn(`${provider.id} ${canonicalSymbol(symbol)}`, task) : task();
  }

  async submitOrder(
    payload: ManualOrderPayload,
    choice: BrokerChoice = {},
    { closesOnly = false } = {},
  ): Promise<BrokerSubmitResult> {
    return this.takeTurn(payload.symbol, choice, async (account) => {
      await assertStopLossFits(account, payload);
      if (closesOnly) await assertStillHeld(account, payload);
      return account.submitOrder(payload);
    });
  }

  async cancelOrder(orderId: string, choice: BrokerChoice = {}): Promise<BrokerActionResult> {
    return this.changeOrder(orderId, choice, async (provider, config) => {
      await keepStops(openAccount(provider, config), orderId, this.options.protection);
      return provider.cancelOrder(orderId, config);
    });
  }

  async modifyOrder(
    orderId: string,
    change: OrderChange,
    choice: BrokerChoice = {},
  ): Promise<BrokerActionResult> {
    return this.changeOrder(orderId, choice, async (provider, config) => {
      await assertChangeFits(openAccount(provider, config), orderId, change);
      return provider.modifyOrder(orderId, change, config);
    });
  }

  /** Uses the simulation account, whichever broker is active: only it can be reset or seeded. */
  async useSimulation<Result>(
    use: (account: SimulationProvider, config: BrokerConfig) => Promise<Result>,
  ): Promise<Result> {
    const config = this.options.getConfig();
    return use(this.select('simulation', config), config);
  }

  /**
   * Receives every market price, whichever broker is active. Errors never reach the caller, and a
   * repeated one is logged once, since thousands of prices arrive each second.
   */
  onMarketPrice(event: MarketPriceEvent): void {
    const { providers, getConfig } = this.options;
    providers.simulation?.onMarketPrice(event, getConfig).then(
      () => (this.toldPriceFailure = ''),
      (error: unknown) => {
        const message = errorMessage(error, 'unknown failure');
        if (message === this.toldPriceFailure) return;
        this.toldPriceFailure = message;
        logger.error('Market price hook failed:', message);
      },
    );
  }
}

export function createBrokerRouter(options: BrokerRouterOptions): BrokerRouter {
  return new BrokerRouter(options);
}
