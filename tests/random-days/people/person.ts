/** The person of a day, who remembers what was clicked and which warnings were shown. */
import type { BrokerOrder } from '../../../app/shared/broker-records';
import type { StrategySignal } from '../../../app/shared/python-strategy-signals';
import type { DayWindow } from '../page';
import type { ShownTicket, TicketEntries } from '../page/screen/types';
import type { DayClock } from '../world/clock';
import type { PersonAct } from './person-acts';

/** Time to look and to move the pointer. */
const LOOK_MS = 1_000;
const DOUBLE_CLICK_MS = 150;
const MAX_SIGNAL_WAIT_MS = 90_000;

/** A click, or a double click, on the ticket's button. */
export interface Click extends ShownTicket {
  at: number;
}

export class Person {
  readonly clicks: Click[] = [];
  readonly warnings: { at: number; symbol: string; text: string }[] = [];
  /** When the screen last marked an exit for which too little is left to close, by symbol. */
  readonly leftoverExits: { at: number; symbol: string }[] = [];
  /** Whose exits were changed or cancelled by hand. */
  readonly ownProtection = new Set<string>();

  constructor(readonly clock: DayClock) {}

  readonly listeners = {
    onWarning: (symbol: string, text: string) =>
      void this.warnings.push({ at: this.clock.now, symbol, text }),
    onLeftoverExit: (symbol: string) =>
      void this.leftoverExits.push({ at: this.clock.now, symbol }),
  };

  async act(act: PersonAct, window: DayWindow): Promise<void> {
    switch (act.does) {
      case 'sends an order':
        return this.send(window, act.symbol, act.entries, act);
      case 'closes a position':
        return this.close(window, act);
      case 'cancels leftover exits':
        for (const order of window.listLeftoverExits()) this.cancel(window, order);
        return;
      case 'reviews a signal': {
        const signal = await this.awaitSignal(window);
        if (!signal) return;
        window.approveSignal(signal);
        await this.look(act.seconds * 1_000);
        return this.click(window, act);
      }
      case 'enters a position':
        return window.enterPosition(act);
      case 'removes a position':
        return window.removePosition(act.symbol);
      case 'resets the simulation':
        return window.resetSimulation();
      case 'dismisses a signal':
        window.listSignals().slice(0, 1).forEach(window.dismissSignal);
        return;
    }
    const orders = window.listOrders();
    const order = orders[act.order % orders.length];
    if (!order) return;
    switch (act.does) {
      case 'cancels an order':
        return this.cancel(window, order);
      case 'drags an order': {
        const price = order.auxPrice || order.lmtPrice;
        // An order without a price has no line on the chart.
        if (!price) return;
        window.editOrder(order, price * (1 + act.percent / 100));
        break;
      }
      case 'resizes an order':
        window.editOrder(order);
        await this.look();
        window.enterQuantity(Math.ceil(order.totalQuantity * act.factor));
    }
    await this.look();
    this.ownProtection.add(order.symbol);
    await this.click(window, { isDoubleClick: false });
  }

  private look = (delayMs = LOOK_MS) => this.clock.runUntil(this.clock.now + delayMs);

  private async awaitSignal(window: DayWindow): Promise<StrategySignal | undefined> {
    const until = this.clock.now + MAX_SIGNAL_WAIT_MS;
    while (window.listSignals().length === 0 && this.clock.now < until) await this.look();
    return window.listSignals()[0];
  }

  private async send(
    window: DayWindow,
    symbol: string,
    entries: TicketEntries,
    clicks: { isDoubleClick: boolean },
  ): Promise<void> {
    window.selectSymbol(symbol);
    await this.look();
    window.enter(entries);
    await this.look();
    await this.click(window, clicks);
  }

  private async close(
    window: DayWindow,
    { symbol, part, isDoubleClick }: Extract<PersonAct, { does: 'closes a position' }>,
  ): Promise<void> {
    const held = window.listPositions().find((one) => one.symbol === symbol)?.position ?? 0;
    if (held === 0) return;
    const entries: TicketEntries = {
      side: held > 0 ? 'sell' : 'buy',
      orderType: 'market',
      quantity: Math.ceil(Math.abs(held) / (part === 'half' ? 2 : 1)),
      pricePercent: 0,
      locksPrice: false,
      stopLossPercent: null,
      takeProfitPercent: null,
    };
    await this.send(window, symbol, entries, { isDoubleClick });
  }

  private async click(
    window: DayWindow,
    { isDoubleClick }: { isDoubleClick: boolean },
  ): Promise<void> {
    const ticket = window.readTicket();
    if (!ticket) return;
    this.clicks.push({ ...ticket, at: this.clock.now });
    window.clickSend(1);
    if (!isDoubleClick) return;
    await this.look(DOUBLE_CLICK_MS);
    window.clickSend(2);
  }

  private cancel(window: DayWindow, order: BrokerOrder): void {
    this.ownProtection.add(order.symbol);
    window.cancelOrder(order);
  }
}
