import { createRequire } from 'node:module';
import path from 'node:path';
import { etDateOf, etToInstant } from '../../../../app/shared/market-time';
import type { IbGatewayStandIn, startIbGatewayStandIn } from '../../../../stand-ins/ib-gateway';
import { typedOrder, type Execution, type Order } from '../../../../stand-ins/ib-gateway/orders';
import type { Fill } from '../../judge/ledger';
import type { Prices } from '../../judge/prices';
import { SYMBOLS } from '../../day/symbols';
import { TICK_MS, type Market } from '../../market/market';
import type { DayClock } from '../../world/clock';
import { defineProgram } from '../../world/program';
import { SITE_REFERENCE, STARTING_CASH, type DayBroker, type PlacedOrder } from '../broker';
import { UnorderedChanges } from '../unordered-changes';
import { GatewayNetwork } from './gateway-socket';

/** How far positions are behind their fills. */
const PORTFOLIO_LAG_MS = 2_000;
const RESTART_MS = 30_000;
/** The Gateway restarts each night, and then lists the fills of a new day. In Eastern Time. */
const RESTART_TIME = '23:45';
const DAY_MS = 86_400_000;

const realRequire = createRequire(import.meta.url);

const loadProgram = defineProgram<{ startIbGatewayStandIn: typeof startIbGatewayStandIn }>(
  path.resolve(import.meta.dirname, '../../../../stand-ins/ib-gateway/index.ts'),
  { platform: 'node', packages: 'external' },
);

/** The app names orders from TWS by their permanent number. */
const idOf = ({ orderId, permId }: Order) => String(orderId > 0 ? orderId : -permId);

/** The stand-in for IB Gateway, on the day's market and clock. */
export class DayIb implements DayBroker {
  readonly network;
  gateway!: IbGatewayStandIn;
  /**
   * Holds the promise rather than a flag, so that callers who come while the gateway is still
   * starting wait for the same start.
   */
  private opened: Promise<void> | null = null;
  changes!: UnorderedChanges;
  readonly outages: { kind: string; from: number; to: number }[] = [];

  constructor(
    private readonly market: Market,
    private readonly clock: DayClock,
    private readonly login = { port: 4002, accountId: 'DU1234567' },
  ) {
    this.network = new GatewayNetwork(clock);
  }

  /**
   * Computed on each read, as the port is known only once the gateway runs; reading it before open
   * has finished throws.
   */
  get environment() {
    const { port } = this.gateway;
    return { BROKER_PROFILE: 'ib', IB_PORT: String(port), IB_TRADING_MODE: 'paper' };
  }

  /** Once, also when the user comes back to it. */
  open = (): Promise<void> => (this.opened ??= this.openGateway());

  private async openGateway(): Promise<void> {
    const { clock, market } = this;
    const run = await loadProgram();
    const { startIbGatewayStandIn } = run({
      ...clock.createGlobals({ isOutside: true }),
      // The program's own import of node:net gets this account's network, which keeps its
      // connections in memory and lets them be delayed or dropped. Other modules load as usual.
      require: (name: string): unknown => (name === 'node:net' ? this.network : realRequire(name)),
    });
    const priceOf = (symbol: string) => market.latestPrice(symbol, clock.now);
    const closeOf = (symbol: string) => market.previousClose(symbol, clock.now);
    this.gateway = await startIbGatewayStandIn({
      ...this.login,
      prices: Object.fromEntries(SYMBOLS.map((symbol) => [symbol, priceOf(symbol)])),
      // The market takes the bar's length in seconds, so 60,000 ms become 60. The range passed on
      // ends a millisecond before to.
      bars: (symbol, from, to, barMs) =>
        market
          .barsOf(symbol, barMs / 1000, { from, to: to - 1 }, clock.now)
          .map((bar) => ({ ...bar, startsAt: Date.parse(bar.date) })),
      alwaysOpen: false,
      portfolioLagMs: PORTFOLIO_LAG_MS,
      cash: STARTING_CASH,
    });
    // Has to follow the start of the gateway, whose split and hold it needs.
    const { split, hold } = this.gateway;
    this.changes = new UnorderedChanges({ listFills: this.listFills, split, hold }, market, clock);
    // The gateway got its prices once at the start; from here on, each tick brings it the current
    // ones, with the previous close.
    clock.repeat(TICK_MS, () => {
      for (const symbol of SYMBOLS) this.gateway.setPrice(symbol, priceOf(symbol), closeOf(symbol));
    });
    const beginDay = () => {
      this.restart();
      this.gateway.startNewDay();
    };
    // The first restart comes at 23:45 of the current Eastern date, and the next ones follow at
    // intervals of 24 hours. Opened at 09:30, the gateway first waits 14 hours and 15 minutes.
    const restartsAt = etToInstant(etDateOf(clock.now)!, RESTART_TIME)!;
    clock.repeat(DAY_MS, beginDay, restartsAt - clock.now);
  }

  listFills = (): Fill[] => {
    // Drops the last number of the execution's id, so that a.01 and its correction a.02 share the
    // key a.
    const fillOf = ({ execId }: Execution) => execId.replace(/\.\d+$/, '');
    // A correction takes the place of its fill.
    const last = new Map(this.gateway.executions.map((one) => [fillOf(one), one]));
    // A map keeps a key where it was first inserted, so a corrected fill stays at its old place in
    // the order with its new values. The fee is at least 1: 100 shares cost 1, and 1,000 cost 5.
    return [...last.values()].map(({ order, shares, price, at }) => ({
      symbol: order.symbol,
      side: order.action === 'BUY' ? 'buy' : 'sell',
      quantity: shares,
      price,
      fee: Math.max(1, shares * 0.005),
      isFeeInCost: true,
      time: at,
      orderId: String(order.orderId),
      orderRef: order.orderRef,
    }));
  };

  readonly site = {
    trade: (symbol: string, shares: number): void => {
      this.gateway.placeManually({
        ...typedOrder,
        symbol,
        action: shares > 0 ? 'BUY' : 'SELL',
        totalQuantity: Math.abs(shares),
        orderType: 'MKT',
        tif: 'DAY',
        orderRef: `${SITE_REFERENCE}${this.clock.now}`,
      });
    },
    cancel: (id: string): void => this.gateway.cancelManually(this.findOrder(id)),
    change: (id: string, { stopPrice, limitPrice }: Prices): void =>
      this.gateway.changeManually(this.findOrder(id), {
        auxPrice: stopPrice,
        lmtPrice: limitPrice,
      }),
  };

  /**
   * Expects an id as listOrders gives it. An order with orderId 7 is found as 7, and one with
   * orderId 0 and permId 900 as -900.
   */
  private readonly findOrder = (id: string) =>
    this.gateway.orders.find((order) => idOf(order) === id)!;

  /**
   * PreSubmitted counts as open too, as only the end of the status is compared. A type of STP LMT
   * has both prices, STP only the stop and LMT only the limit. A parentId of 0 means that there is
   * no entry.
   */
  listOrders = (): PlacedOrder[] =>
    this.gateway.orders.map((order) => ({
      ...order,
      id: idOf(order),
      side: order.action === 'BUY' ? 'buy' : 'sell',
      quantity: order.totalQuantity,
      isOpen: /Submitted$/.test(order.status),
      endsWithDay: order.tif === 'DAY',
      stopPrice: order.orderType.startsWith('STP') ? order.auxPrice : null,
      limitPrice: order.orderType.endsWith('LMT') ? order.lmtPrice : null,
      entryId: order.parentId ? String(order.parentId) : null,
    }));

  /** The portfolio's prices are older than the market's. */
  findPrice = () => undefined;
  /** They come every three minutes. */
  readonly maxPriceAgeMs = 200_000;

  /** Several may overlap. Of one kind, the first that ends also ends the others. */
  noteOutage(kind: string, isAway: boolean): void {
    const { now } = this.clock;
    // Stays open until the same kind is reported as back. The minimum then leaves outages that
    // ended earlier as they were, and other kinds aren't touched.
    if (isAway) this.outages.push({ kind, from: now, to: Infinity });
    else
      for (const outage of this.outages)
        if (outage.kind === kind) outage.to = Math.min(outage.to, now);
  }

  restart = () => void this.gateway.restart(RESTART_MS);
}
