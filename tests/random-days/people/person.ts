/** The person of a day, who remembers what was clicked and which warnings were shown. */
import type { BrokerOrder } from '../../../app/shared/broker-records';
import type { StrategyExecutionRecord } from '../../../app/shared/strategy-executions';
import type { PlacedOrder } from '../brokers/broker';
import type { Computer } from '../day/computer';
import { Timeline } from '../day/timeline';
import type { DayWindow } from '../page';
import type { Browser } from '../page/browser';
import type { ShownTicket, TicketEntries } from '../page/screen/types';
import type { DayClock } from '../world/clock';
import { followAdvice } from './advice';

/** Time to look and to move the pointer. */
const LOOK_MS = 1_000;

/** Until live prices have come. */
const WAKE_MS = 12_000;
const DOUBLE_CLICK_MS = 150;
/** Until most orders have an answer. */
const ANSWER_MS = 10_000;

/** A click, or a double click, on the ticket's button. */
export interface Click extends ShownTicket {
  at: number;
}

/** New terms for an order, from the ticket, the chart or the broker's site. */
export interface Edit extends Pick<ShownTicket, 'symbol' | 'side' | 'quantity' | 'price'> {
  at: number;
  orderId: string;
}

/** An order by which the person has taken a stop-loss from shares, also from those that it has still to buy. */
export interface Bared extends Pick<PlacedOrder, 'symbol' | 'orderRef'> {
  time: number;
}

/** Asks to be told once a price is above or below a level. */
export interface PriceAlert {
  at: number;
  id: string;
  symbol: string;
  side: 'above' | 'below';
  level: number;
}

export class Person {
  /** Those for new orders. */
  readonly clicks: Click[] = [];
  readonly edits: Edit[] = [];
  /** Clicks on the cards of strategies' orders. */
  readonly approvals: { at: number; record: StrategyExecutionRecord }[] = [];
  readonly alerts: PriceAlert[] = [];
  /** Orders of strategies that the person doesn't want. */
  readonly rejected: StrategyExecutionRecord[] = [];
  private readonly usedWindows = new Set<DayWindow>();
  readonly warnings: { at: number; symbol: string; text: string }[] = [];
  readonly bared: Bared[] = [];
  readonly cancels: { at: number; orderId: string; symbol: string }[] = [];

  /** What each of the app's windows has selected: nothing, once it is closed. */
  private readonly selections: Timeline<string | null>[] = [];

  constructor(private readonly computer: Computer) {}

  get clock(): DayClock {
    return this.computer.clock;
  }

  /** Every other day, the person does whatever the ticket advises. */
  private get isObedient(): boolean {
    return this.computer.plan.seed % 2 === 0;
  }

  /** Begins to follow a new window. */
  listenTo({ isOwn }: Browser) {
    const selections = new Timeline<string | null>();
    if (isOwn) this.selections.push(selections);
    return {
      onWarning: (symbol: string, text: string) =>
        void this.warnings.push({ at: this.clock.now, symbol, text }),
      onSelect: (symbol: string | null) => selections.change(symbol, this.clock.now),
    };
  }

  /** Returns what each window had selected in the period, without those that were opened later. */
  listSelections = (from: number, to: number): (string | null)[][] =>
    this.selections
      .map((selections) => selections.list(from, to))
      .filter((list) => list.length > 0);

  look = (delayMs = LOOK_MS) => this.clock.wait(delayMs);

  /** The pointer wakes a window that nobody has used so far, and that saves data. */
  private async wake(window: DayWindow): Promise<void> {
    if (this.usedWindows.has(window)) return;
    this.usedWindows.add(window);
    window.look();
    await this.look(WAKE_MS);
  }

  async send(
    window: DayWindow,
    order: { symbol: string; entries: Partial<TicketEntries>; isDoubleClick?: boolean },
  ): Promise<void> {
    await this.wake(window);
    window.selectSymbol(order.symbol);
    await this.look();
    window.enter(order.entries);
    await this.look();
    await this.click(window, order.isDoubleClick);
  }

  /** Drags an order on the chart, or changes its quantity in the ticket. */
  async edit(
    window: DayWindow,
    order: BrokerOrder,
    change: { price: number } | { quantity: number },
  ): Promise<void> {
    await this.wake(window);
    window.editOrder(order, 'price' in change ? change.price : undefined);
    await this.look();
    if ('quantity' in change) {
      window.enter(change);
      await this.look();
    }
    const placed = this.find(order);
    if ('quantity' in change && placed?.stopPrice && change.quantity < placed.quantity)
      this.bare(placed);
    await this.click(window);
  }

  async click(window: DayWindow, isDoubleClick = false, isAgain = false): Promise<void> {
    if (this.isObedient) await followAdvice(this, window, window.readTicket()?.hints ?? []);
    const ticket = window.readTicket();
    if (!ticket) return;
    const { editedId: orderId } = ticket;
    if (orderId) this.noteEdit({ ...ticket, orderId });
    else this.clicks.push({ ...ticket, at: this.clock.now });
    const sentAt = this.clock.now;
    window.clickSend(1);
    if (isDoubleClick) {
      await this.look(DOUBLE_CLICK_MS);
      window.clickSend(2);
    }
    if (!this.isObedient || isAgain) return;
    await this.look(ANSWER_MS);
    const answers = this.warnings.filter(({ at }) => at >= sentAt).map(({ text }) => text);
    if (await followAdvice(this, window, answers)) await this.click(window, false, true);
  }

  /** Does what the first notice says that advises something. */
  async followNotices(window: DayWindow, symbol = ''): Promise<void> {
    const notices = window.readNotices().filter((text) => text.includes(symbol));
    if (await followAdvice(this, window, notices)) await this.click(window);
  }

  /** Whoever cancels a stop-loss because the app says so still wants one. */
  cancel(window: DayWindow, listed: BrokerOrder, { isAdvised = false } = {}): void {
    const order = this.find(listed);
    if (order) this.noteCancel(order, isAdvised);
    window.cancelOrder(listed);
  }

  private find = ({ orderId }: BrokerOrder): PlacedOrder | undefined =>
    this.computer.broker.listOrders().find(({ id }) => id === String(orderId));

  noteEdit = (edit: Omit<Edit, 'at'>) => void this.edits.push({ ...edit, at: this.clock.now });

  noteCancel(order: PlacedOrder, isAdvised = false): void {
    const { cancelsExitsTogether = false } = this.computer.broker;
    this.cancels.push({ at: this.clock.now, orderId: order.id, symbol: order.symbol });
    const endsStop = order.stopPrice !== null || (cancelsExitsTogether && order.entryId !== null);
    if (endsStop && !isAdvised) this.bare(order);
  }

  private bare = ({ symbol, orderRef }: PlacedOrder) =>
    void this.bared.push({ time: this.clock.now, symbol, orderRef });

  async approve(window: DayWindow, record: StrategyExecutionRecord): Promise<void> {
    await this.wake(window);
    this.approvals.push({ at: this.clock.now, record });
    window.approve(record.id);
  }

  reject(window: DayWindow, record: StrategyExecutionRecord): void {
    this.rejected.push(record);
    window.reject(record.id);
  }
}
