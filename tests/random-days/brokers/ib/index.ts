import { createRequire } from 'node:module';
import path from 'node:path';
import { etDateOf, etToInstant } from '../../../../app/shared/market-time';
import type { IbGatewayStandIn } from '../../../../stand-ins/ib-gateway';
import type { EnteredPosition, Fill } from '../../judge/ledger';
import { TICK_MS, type Market } from '../../market/market';
import { clockNames, type DayClock } from '../../world/clock';
import { buildProgram, type Program } from '../../world/program';
import { STARTING_CASH, type DayBroker, type PlacedOrder } from '../broker';
import { followSplits } from '../splits';
import { GatewayNetwork } from './gateway-socket';
import type { startIbGatewayStandIn } from './program';

const PORT = 4002;
const FAULT_MS = 120_000;
const RESTART_MS = 30_000;
/** The Gateway restarts each night, and then lists the fills of a new day. In Eastern Time. */
const RESTART_TIME = '23:45';
const DAY_MS = 86_400_000;
const LATE_MS = 5_000;

/** What goes wrong with the next order, with one that is open, or for a while. */
export const IB_FAULTS = [
  'refuses an order',
  'refuses a new exit',
  'refuses an open exit',
  'fills in parts',
  'fills late',
  'answers late',
  'answers twice',
  'never answers',
  'loses its link to IB',
  'drops its connections',
  'restarts',
] as const;
export type IbFault = (typeof IB_FAULTS)[number];

const refusal = { code: 201, text: 'Order rejected - reason:The risk check has refused it.' };

const realRequire = createRequire(import.meta.url);

let program: Promise<Program<{ startIbGatewayStandIn: typeof startIbGatewayStandIn }>> | undefined;

const loadProgram = () =>
  (program ??= buildProgram(
    path.join(import.meta.dirname, 'program.ts'),
    ['console', ...clockNames],
    { platform: 'node', packages: 'external' },
  ));

export interface DayIbOptions {
  market: Market;
  clock: DayClock;
  symbols: readonly string[];
  /** Positions follow their fills by this much. */
  portfolioLagMs: number;
}

/** The stand-in for IB Gateway, on the day's market and clock. */
export class DayIb implements DayBroker {
  readonly environment = { BROKER_PROFILE: 'ib', IB_PORT: String(PORT), IB_TRADING_MODE: 'paper' };
  readonly connect;
  private readonly network;
  private gateway!: IbGatewayStandIn;
  private opened: Promise<void> | null = null;
  private refusesExit = false;
  private changed: readonly EnteredPosition[] = [];

  constructor(private readonly options: DayIbOptions) {
    this.network = new GatewayNetwork(options.clock);
    this.connect = this.network.connect;
  }

  /** Once, also when the user comes back to it. */
  open = (): Promise<void> => (this.opened ??= this.openGateway());

  private async openGateway(): Promise<void> {
    const { clock, market, symbols, portfolioLagMs } = this.options;
    const run = await loadProgram();
    const { startIbGatewayStandIn } = run({
      ...clock.createGlobals({ isOutside: true }),
      console: {},
      require: (name: string): unknown => (name === 'node:net' ? this.network : realRequire(name)),
    });
    const priceOf = (symbol: string) => market.latestPrice(symbol, clock.now);
    const closeOf = (symbol: string) => market.previousClose(symbol, clock.now);
    this.gateway = await startIbGatewayStandIn({
      port: PORT,
      prices: Object.fromEntries(symbols.map((symbol) => [symbol, priceOf(symbol)])),
      alwaysOpen: false,
      portfolioLagMs,
      cash: STARTING_CASH,
    });
    this.changed = followSplits(
      { listFills: this.listFills, split: this.gateway.split },
      market,
      clock,
    );
    const trade = () => {
      if (this.refusesExit) this.refuseOpenExit();
      for (const symbol of symbols) this.gateway.setPrice(symbol, priceOf(symbol), closeOf(symbol));
    };
    clock.repeat(TICK_MS, trade, TICK_MS - (clock.now % TICK_MS));
    const restart = () => {
      void this.gateway.restart(RESTART_MS);
      this.gateway.startNewDay();
    };
    const restartsAt = etToInstant(etDateOf(clock.now)!, RESTART_TIME)!;
    clock.repeat(DAY_MS, restart, restartsAt - clock.now);
  }

  private refuseOpenExit(): void {
    const exit = this.gateway.orders.find(
      ({ parentId, status }) => parentId && /Submitted$/.test(status),
    );
    if (!exit) return;
    this.refusesExit = false;
    this.gateway.refuseNow(exit.orderRef, refusal);
  }

  listFills = (): Fill[] =>
    this.gateway.executions.map(({ order, shares, price, at }) => ({
      symbol: order.symbol,
      side: order.action === 'BUY' ? 'buy' : 'sell',
      quantity: shares,
      price,
      fee: Math.max(1, shares * 0.005),
      time: at,
      orderId: String(order.orderId),
      orderRef: order.orderRef,
    }));

  listEntered = () => this.changed;

  listOrders = (): PlacedOrder[] =>
    this.gateway.orders.map((order) => ({
      id: String(order.orderId),
      symbol: order.symbol,
      side: order.action === 'BUY' ? 'buy' : 'sell',
      quantity: order.totalQuantity,
      filled: order.filled,
      isOpen: /Submitted$/.test(order.status),
      stopPrice: order.orderType.startsWith('STP') ? order.auxPrice : null,
      entryId: order.parentId ? String(order.parentId) : null,
      orderRef: order.orderRef,
      placedAt: order.placedAt,
    }));

  /** The portfolio's prices are older than the market's. */
  findPrice = () => undefined;

  fail(fault: IbFault): void {
    const { gateway, network } = this;
    const endLater = (end: () => void) =>
      this.options.clock.after(FAULT_MS, end, { isOutside: true });
    switch (fault) {
      case 'refuses an order':
        return gateway.refuseNext(refusal);
      case 'refuses a new exit':
        return gateway.refuseNext({ ...refusal, isExit: true });
      case 'refuses an open exit':
        this.refusesExit = true;
        return;
      case 'fills in parts':
        gateway.setLiquidity(5);
        endLater(() => gateway.setLiquidity(Infinity));
        return;
      case 'fills late':
        gateway.setLiquidity(0);
        endLater(() => gateway.setLiquidity(Infinity));
        return;
      case 'answers late':
        network.delayMs = LATE_MS;
        endLater(() => (network.delayMs = 0));
        return;
      case 'answers twice':
        network.repeatsOrders = true;
        endLater(() => (network.repeatsOrders = false));
        return;
      case 'never answers':
        gateway.fallSilent();
        endLater(() => gateway.fallSilent(false));
        return;
      case 'loses its link to IB':
        gateway.announce(1100, 'Connectivity between IBKR and Trader Workstation has been lost.');
        endLater(() => gateway.announce(1102, 'Connectivity has been restored - data maintained.'));
        return;
      case 'drops its connections':
        return network.dropAll();
      case 'restarts':
        void gateway.restart(RESTART_MS);
    }
  }
}
