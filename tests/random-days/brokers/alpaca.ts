import { createControlledAccount } from '../../../stand-ins/alpaca/controls';
import { AlpacaError } from '../../../stand-ins/alpaca/errors';
import { isOpen, type Order } from '../../../stand-ins/alpaca/orders';
import type { Fill } from '../judge/ledger';
import type { Prices } from '../judge/prices';
import { isChange, rootOf } from '../judge/references';
import type { Market } from '../market/market';
import { toStandInMarket } from '../market/stand-in-market';
import type { DayClock } from '../world/clock';
import { exchange, type HttpReply, type HttpRequest } from '../world/http-exchange';
import { SITE_REFERENCE, STARTING_CASH, type DayBroker, type PlacedOrder } from './broker';
import { UnorderedChanges } from './unordered-changes';

const LOOK_EVERY_MS = 1_000;
const LATE_MS = 5_000;

/** One account at the stand-in for Alpaca, on the day's market and clock. */
export class DayAlpaca implements DayBroker {
  readonly environment;
  readonly cancelsExitsTogether = true;
  readonly account: ReturnType<typeof createControlledAccount>;
  readonly changes: UnorderedChanges;
  private isLooking = false;
  readonly outages: { from: number; to: number }[] = [];
  isLate = false;

  constructor(
    private readonly market: Market,
    private readonly clock: DayClock,
    { number = 'PA1', tradingMode = 'paper' } = {},
  ) {
    const keys = { keyId: `KEY-${number}`, secretKey: `secret of ${number}` };
    this.environment = {
      BROKER_PROFILE: 'alpaca',
      ALPACA_BASE_URL: 'http://alpaca',
      ALPACA_TRADING_MODE: tradingMode,
      ALPACA_LIVE_TRADING_ACK: 'yes',
      ALPACA_API_KEY_ID: keys.keyId,
      ALPACA_API_SECRET_KEY: keys.secretKey,
    };
    const now = () => clock.now;
    this.account = createControlledAccount({
      market: toStandInMarket(market),
      now,
      keys,
      accountNumber: number,
      startingCash: STARTING_CASH,
    });
    const { split, hold } = this.account;
    // listFills is a field, so it is already set when the constructor's body hands it over.
    this.changes = new UnorderedChanges({ listFills: this.listFills, split, hold }, market, clock);
  }

  listFills = (): Fill[] =>
    this.account.fills.map(({ order, ...fill }) => {
      const { symbol, side, id: orderId } = order;
      return { ...fill, symbol, side, orderId, orderRef: this.referenceOf(order) };
    });

  /** People buy for an amount there, and so get parts of shares. */
  readonly site = {
    trade: (symbol: string, shares: number): void => {
      // Only a buy uses the amount: 3 shares at 33.40 make 100.2, sent as a notional of 100. A
      // sale sends its number of shares without the sign.
      const amount = Math.round(shares * this.findPrice(symbol));
      const order = {
        symbol,
        type: 'market',
        time_in_force: 'day',
        client_order_id: `${SITE_REFERENCE}${this.clock.now}`,
        side: shares > 0 ? 'buy' : 'sell',
        ...(shares > 0 ? { notional: String(amount) } : { qty: String(Math.abs(shares)) }),
      };
      unlessRefused(() => this.account.site.submit(order));
    },
    cancel: (id: string): void => unlessRefused(() => this.account.site.cancel(id)),
    change: (id: string, { stopPrice, limitPrice }: Prices): void => {
      const body = { stop_price: stopPrice ?? undefined, limit_price: limitPrice ?? undefined };
      unlessRefused(() => this.account.site.replace(id, body));
    },
  };

  /** What the order was before all changes. */
  private findFirst(order: Order): Order {
    // Goes back one replacement at a time, and ends at the order whose replaces matches no order
    // of the account.
    const replaced = this.account.orders.find(({ id }) => id === order.replaces);
    return replaced ? this.findFirst(replaced) : order;
  }

  /** One that is changed at the site gets a name at random, which ends here like the app's own. */
  private referenceOf(order: Order): string {
    const { id, parent, replaces, clientOrderId } = order;
    // An exit goes by the first version of its entry, so changes to either leave its reference as
    // it was.
    if (parent) return this.findFirst(parent).clientOrderId;
    if (!replaces || isChange({ orderRef: clientOrderId })) return clientOrderId;
    return `${rootOf(this.findFirst(order).clientOrderId)}~${id.slice(0, 8)}`;
  }

  listOrders = (): PlacedOrder[] =>
    this.account.orders.map((order) => ({
      ...order,
      isOpen: isOpen(order),
      isRefused: order.status === 'rejected',
      endsWithDay: order.timeInForce !== 'gtc',
      entryId: order.parent?.id ?? null,
      orderRef: this.referenceOf(order),
      placedAt: order.submittedAt,
      endedAt: isOpen(order) ? undefined : order.updatedAt,
    }));

  findPrice = (symbol: string) => this.market.latestPrice(symbol, this.clock.now);

  isAsked = ({ headers }: HttpRequest): boolean =>
    headers['apca-api-key-id'] === this.environment.ALPACA_API_KEY_ID;

  /** Rejects like `fetch` if it can't be reached or doesn't answer. */
  async handle(request: HttpRequest): Promise<HttpReply> {
    // Fills orders as the prices move, from now on.
    if (!this.isLooking) this.clock.repeat(LOOK_EVERY_MS, this.account.look);
    // Keeps later requests from starting a second repetition. The first request starts it even
    // during an outage.
    this.isLooking = true;
    // The last outage is enough to check, since goAway cuts the one before it short. At exactly
    // its end, requests get through again.
    if (this.clock.now < (this.outages.at(-1)?.to ?? 0)) {
      const code = 'ECONNREFUSED';
      throw new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) });
    }
    const reply = await exchange(this.account.application, request);
    if (this.isLate)
      await new Promise<void>((resolve) => this.clock.after(LATE_MS, resolve, { isOutside: true }));
    return reply;
  }

  goAway(delayMs: number): void {
    const from = this.clock.now;
    const last = this.outages.at(-1);
    // Keeps outages from overlapping. If one runs from 0 to 10,000 and this is called at 4,000
    // with 2,000, they become 0 to 4,000 and 4,000 to 6,000. A delay of 0 thus ends an outage at
    // once.
    if (last) last.to = Math.min(last.to, from);
    this.outages.push({ from, to: from + delayMs });
  }
}

/** Such as for shares that other orders are to sell. */
function unlessRefused(act: () => unknown): void {
  try {
    act();
  } catch (error) {
    if (!(error instanceof AlpacaError)) throw error;
  }
}
