import type { BrokerOrder } from '../../../app/shared/broker-records';
import { isExitOrder } from '../../../app/shared/exit-orders';
import type { Check, Evidence } from '.';
import { mergeByTime, type Fill } from './ledger';
import { findClicks, isByHand, rootOf } from './references';

const NOTICE_MS = 10_000;

/** Exits close positions, all of them protect what is held, and none can open one. */
export const checkExits: Check = (evidence) => {
  const { ledger, trades, fills, entered, computer } = evidence;
  const { clicks, leftoverExits, ownProtection } = computer.person;
  const faults: string[] = [];
  for (const { orderId, parentId, remaining } of trades.openOrders) {
    const entry = [...trades.openOrders, ...trades.completedOrders].find(
      (one) => parentId !== null && one.orderId === parentId,
    );
    if (entry && remaining > entry.totalQuantity)
      faults.push(`Exit ${orderId} is for ${remaining} shares, its entry ${entry.totalQuantity}.`);
  }
  const symbols = new Set([
    ...ledger.holdings.keys(),
    ...fills.map((fill) => fill.symbol),
    ...trades.openOrders.map((one) => one.symbol),
  ]);
  for (const symbol of symbols) {
    const own = fills.filter((fill) => fill.symbol === symbol);
    const { opened, guarded } = followExits(
      mergeByTime(
        own,
        entered.filter((one) => one.symbol === symbol),
      ),
      evidence,
    );
    // Closing by hand leaves a bracket's exits open, which the screen says a moment later.
    const isTraded = clicks.some((click) => click.symbol === symbol) || ownProtection.has(symbol);
    for (const { time, side, quantity, orderRef } of opened) {
      const isTold = leftoverExits.some((one) => one.symbol === symbol && one.at < time);
      const isTooSoon = own.some(
        (fill) => isByHand(fill.orderRef) && fill.time <= time && fill.time > time - NOTICE_MS,
      );
      if (!isTraded || !(isTold || isTooSoon))
        faults.push(`An exit opened a position: ${side} ${quantity} ${symbol} (${orderRef}).`);
    }

    const held = ledger.holdings.get(symbol)?.quantity ?? 0;
    const { all, stops } = countOpenExits(evidence, symbol, held < 0 ? 'BUY' : 'SELL');
    const size = Math.abs(held);
    const isMarked = computer.windows.some((window) =>
      window.listLeftoverExits().some((order) => order.symbol === symbol),
    );
    if (all > size && !(isTraded && isMarked))
      faults.push(`Open exits would trade ${all} ${symbol}, but ${held} are held.`);
    const bare = guarded - stops;
    if (bare > 0 && !ownProtection.has(symbol) && !isTold(evidence, symbol))
      faults.push(`Of ${held} ${symbol}, ${bare} have lost their stop-loss, and nobody is told.`);
  }
  return faults;
};

/**
 * Goes through a symbol's fills. Returns those by which an exit has opened a position, and how many
 * shares of the last one were to have a stop-loss.
 */
function followExits(events: ReturnType<typeof mergeByTime>, { computer }: Evidence) {
  const entrySides = new Map<string, Fill['side']>();
  const opened: Fill[] = [];
  let [held, guarded] = [0, 0];
  for (const fill of events) {
    if (!('side' in fill)) {
      // Its exits are reduced or cancelled.
      [held, guarded] = [fill.quantity, 0];
      continue;
    }
    const { side, quantity, orderRef } = fill;
    const reference = rootOf(orderRef);
    const click = findClicks(computer.person, fill).at(-1);
    const change = side === 'buy' ? quantity : -quantity;
    const closed = held * change < 0 ? Math.min(Math.abs(held), quantity) : 0;
    const isLeg = (entrySides.get(reference) ?? side) !== side;
    // Client strategies buy to enter.
    const isExit = isLeg || (click ? click.isSignalExit : side === 'sell');
    if (!isLeg) entrySides.set(reference, side);
    if (isExit && quantity > closed) opened.push(fill);

    held += change;
    if (isLeg) guarded -= closed;
    guarded = Math.max(0, Math.min(guarded, closed > 0 && closed < quantity ? 0 : Math.abs(held)));
    if (!isExit && (click?.hasStopLoss ?? true)) guarded += quantity - closed;
  }
  return { opened, guarded };
}

/** Of a take-profit and its stop-loss only one can fill, so they count once. */
function countOpenExits({ trades }: Evidence, symbol: string, action: BrokerOrder['action']) {
  const waiting = new Set(
    trades.openOrders.filter(({ filled }) => filled === 0).map(({ orderId }) => orderId),
  );
  const groups = new Map<unknown, { all: number; stops: number }>();
  for (const order of trades.openOrders) {
    if (order.symbol !== symbol || order.action !== action) continue;
    // A person may reverse a position by an ordinary order.
    if (!isExitOrder(order) && isByHand(order.orderRef)) continue;
    // The exits of an unfilled entry wait for it.
    if (order.parentId !== null && waiting.has(order.parentId)) continue;
    const key = order.parentId ?? order.orderId;
    const group = groups.get(key) ?? { all: 0, stops: 0 };
    const isStop = order.auxPrice !== null;
    groups.set(key, {
      all: Math.max(group.all, order.remaining),
      stops: Math.max(group.stops, isStop ? order.remaining : 0),
    });
  }
  const sum = (name: 'all' | 'stops') =>
    [...groups.values()].reduce((total, group) => total + group[name], 0);
  return { all: sum('all'), stops: sum('stops') };
}

/** Whether a window shows a failed order of the symbol, or that its position has lost an exit. */
function isTold({ computer }: Evidence, symbol: string): boolean {
  return computer.windows.some((window) =>
    [window.listFailures(), window.listRefusedOrders(), window.listEndedStops()]
      .flat()
      .some((one) => one.symbol === symbol),
  );
}
