import { isRegularSession } from '../../../app/shared/trading-calendar';
import type { Check, Evidence } from '.';

/** Exits close positions, all of them protect what is held, and none can open one. */
export const checkExits: Check = (evidence) => {
  const { plan, ledger, trades, clock } = evidence;
  // At Alpaca exits are day orders: none is left after the close.
  const canProtect = plan.broker !== 'alpaca' || isRegularSession(clock.now);
  const faults: string[] = [];
  for (const [symbol, { lowest }] of ledger.extremes) {
    if (lowest < 0)
      faults.push(`${symbol} was short ${-lowest} shares, though nobody sells short.`);
  }

  const symbols = new Set([
    ...ledger.holdings.keys(),
    ...trades.openOrders.map((one) => one.symbol),
  ]);
  for (const symbol of symbols) {
    const held = ledger.holdings.get(symbol)?.quantity ?? 0;
    const { all, stops } = countOpenExits(evidence, symbol);
    if (all > held) faults.push(`Open exits would sell ${all} ${symbol}, but ${held} are held.`);
    if (canProtect && stops < held && !isTold(evidence, symbol))
      faults.push(`Of ${held} ${symbol}, ${held - stops} have no stop-loss, and nobody is told.`);
  }
  return faults;
};

/** Of a take-profit and its stop-loss only one can fill, so they count once. */
function countOpenExits({ trades }: Evidence, symbol: string) {
  const waiting = new Set(
    trades.openOrders.filter(({ filled }) => filled === 0).map(({ orderId }) => orderId),
  );
  const groups = new Map<unknown, { all: number; stops: number }>();
  for (const order of trades.openOrders) {
    if (order.symbol !== symbol || order.action !== 'SELL') continue;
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

/** Whether a window shows a failed order of the symbol. */
function isTold({ computer }: Evidence, symbol: string): boolean {
  return computer.windows.some((window) =>
    window.listFailures().some((record) => record.symbol === symbol),
  );
}
