/*
 * Acts both as the store that the simulation saves its account to and as a broker whose orders,
 * fills and prices can be read. Each save is compared with the one before: a new epoch clears what
 * was collected, and new events add positions that were imported or removed. Orders and fills are
 * read from the history followed by the saved account. Live prices are kept apart from it and win
 * over the stored ones.
 */
import { etDateOf } from '../../../app/shared/market-time';
import type { EnteredPosition, Fill } from '../judge/ledger';
import type { ServerOptions } from '../server/program';
import type { DayClock } from '../world/clock';
import type { DayBroker, PlacedOrder } from './broker';

type Stores = NonNullable<ServerOptions['simulationStores']>;
type Account = Parameters<Stores['saveAccount']>[0];
type History = Parameters<Stores['appendHistory']>[0];

/** The stored account of the simulation, which outlasts the server. Stored as text, like its file. */
export class DaySimulation implements DayBroker, Stores {
  readonly folders = { account: 'in memory', trades: 'in memory' };
  /** The latest price of each symbol that the running server has received live. The rest are stored. */
  readonly prices = new Map<string, number>();
  /** When the first price of each day arrived, by symbol and date. */
  private readonly firstPrices = new Map<string, number>();
  /**
   * Parses to null, which stands for no account until the first save.
   */
  private text = 'null';
  private readonly history: History[] = [];
  readonly changes = { list: [] as EnteredPosition[] };
  startedAt = 0;

  constructor(
    private readonly clock: DayClock,
    private readonly feePerShare: number,
  ) {}

  get environment() {
    return {
      BROKER_PROFILE: 'simulation',
      SIM_COMMISSION_PER_SHARE: String(this.feePerShare),
    };
  }

  private readAccount = () => JSON.parse(this.text) as Account | null;

  loadAccount = async () => this.readAccount();

  saveAccount = async (account: Account): Promise<void> => {
    const known = this.readAccount();
    // The first save counts as a reset too, since there is no known epoch yet.
    const isReset = account.epochId !== known?.epochId;
    // A new account, which shares nothing with the old one.
    if (isReset) {
      this.startedAt = this.clock.now;
      // Empties both arrays in place, so whoever holds the list of changes sees it cleared. This
      // must come before noteEntered, which may add entries of the new account.
      this.history.length = this.changes.list.length = 0;
      this.prices.clear();
      this.firstPrices.clear();
    }
    // Passes how many events have been dealt with. If 3 were saved and 5 come now, only the last 2
    // are read, which relies on events being added at the end.
    this.noteEntered(account, isReset ? 0 : known.events.length);
    this.text = JSON.stringify(account);
  };

  appendHistory = async (history: History): Promise<void> => void this.history.push(history);

  readHistoryFills = async () => this.history.flatMap(({ executions }) => executions);

  saveFills = async (): Promise<void> => undefined;

  queryFills = async () => ({ success: true as const });

  takePrice = (symbol: string, price: number, tradedAt: number): void => {
    this.prices.set(symbol, price);
    const day = `${symbol} ${etDateOf(tradedAt)}`;
    // The day is that of the trade, but the time kept is that of arrival. A trade of 09:30 that
    // arrives at 09:31 makes hasPriceAt false for 09:30 and true from 09:31.
    if (!this.firstPrices.has(day)) this.firstPrices.set(day, this.clock.now);
  };

  /** Without a price of the day, an order fills at an older one. */
  hasPriceAt = (symbol: string, time: number) =>
    (this.firstPrices.get(`${symbol} ${etDateOf(time)}`) ?? Infinity) <= time;

  /**
   * NaN means that neither a live nor a stored price exists.
   */
  findPrice = (symbol: string) =>
    this.prices.get(symbol) ?? this.readAccount()?.lastPrices[symbol]?.price ?? NaN;

  listOrders(): PlacedOrder[] {
    return [...this.history, this.readAccount()]
      .flatMap((part) => part?.orders ?? [])
      .map((order) => ({
        ...order,
        id: order.orderId,
        isOpen: order.status === 'Submitted' || order.status === 'Held',
        isRefused: false,
        endsWithDay: false,
        entryId: order.parentId,
        placedAt: Date.parse(order.createdAt),
      }));
  }

  /**
   * An import is matched to its positions by timestamp, so those from earlier imports aren't
   * listed again. A removed symbol is listed with a quantity of 0.
   */
  private noteEntered({ events, positions }: Account, known: number): void {
    for (const event of events.slice(known)) {
      const time = Date.parse(event.timestamp);
      for (const { symbol, quantity, averageCost, importedAt } of Object.values(positions)) {
        if (event.type === 'portfolio_import' && importedAt === event.timestamp)
          this.changes.list.push({ symbol, quantity, averagePrice: averageCost, time });
      }
      if (event.type !== 'portfolio_remove') continue;
      for (const symbol of event['removedSymbols']) {
        this.changes.list.push({ symbol, quantity: 0, averagePrice: 0, time });
        // The account forgets it, too.
        this.prices.delete(symbol);
      }
    }
  }

  /**
   * The fee is rounded to cents for each execution: 123 shares at 0.0035 make 0.4305, which
   * becomes 0.43.
   */
  listFills(): Fill[] {
    const fills = [...this.history, this.readAccount()].flatMap((part) => part?.executions ?? []);
    return fills.map((execution) => ({
      ...execution,
      side: execution.action === 'BUY' ? 'buy' : 'sell',
      fee: Math.round(execution.quantity * this.feePerShare * 100) / 100,
      time: Date.parse(execution.execTime),
      orderId: String(execution.orderId),
    }));
  }
}
