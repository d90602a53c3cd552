/**
 * Turns the broker's exits of a strategy's entries into closed trades. Both passes use the same
 * key for an exit, so it is recorded once however often it is seen.
 */
import type { BrokerOrder } from '../../shared/broker-records';
import {
  MAX_SIGNALS,
  readSignalReference,
  signalIdOfOrder,
  type StrategySignal,
} from '../../shared/python-strategy-signals';
import { createSignalFinder } from '../../shared/signal-fills';
import { isSameSymbol } from '../../shared/symbols';
import { readText } from '../../shared/value-readers';
import { appendActivity } from '../storage/activity-log';
import { recordBrokerClosedTradeOnce } from '../storage/scoreboard';
import { listSignals } from '../storage/signals';
import type { DeployedStrategy } from '../types';
import {
  aggregateBrokerExecutions,
  brokerExitReason,
  fillOfOrder,
  isFilledBrokerOrder,
  orderIdOf,
  timeMsOf,
  type OrderFill,
} from './broker-fills';
import { signalPositionSide } from './position-alignment';
import type { BrokerTrades } from './types';

interface Day {
  strategy: DeployedStrategy;
  trades: BrokerTrades;
  /** Of all strategies, by id. */
  signals: Map<string | undefined, StrategySignal>;
}

interface RoundTrip {
  signal: StrategySignal;
  /** Missing when it was filled on an earlier day. */
  entry: OrderFill | undefined;
  exit: OrderFill;
}

const entryActionOf = ({ side }: StrategySignal) => (side === 'sell' ? 'SELL' : 'BUY');

const isEntryOf = (strategy: DeployedStrategy, signal: StrategySignal) =>
  signal.strategyId === strategy.id && signal.kind === 'entry';

function record({ strategy, trades }: Day, { signal, entry, exit }: RoundTrip, source: string) {
  // A redeploy empties the scoreboard, but the broker still reports the day's earlier exits.
  if (Date.parse(exit.time ?? '') < Date.parse(strategy.deployment.updatedAt)) return;
  const side = signalPositionSide(signal);
  const reason = brokerExitReason(exit);
  const key = [trades.broker, signal.id, exit.orderId || exit.time || 'fill'].join(':');
  const recorded = recordBrokerClosedTradeOnce(strategy.id, key, {
    side,
    entryPrice: entry?.price ?? signal.price,
    exitPrice: exit.price,
    quantity: exit.quantity,
    reason,
    entryDate: entry?.time ?? signal.barDate,
    exitDate: exit.time,
    signalId: signal.id,
  });
  if (!recorded) return;
  const line = `broker ${source} recorded — ${reason} ${side} ${exit.quantity} @ ${exit.price}`;
  appendActivity(strategy.id, line);
}

/** Exits that carry an entry signal's reference, or whose parent does: the bracket legs. */
function reconcileCompletedOrders(day: Day): void {
  const { openOrders, completedOrders } = day.trades;
  const orders = [...openOrders, ...completedOrders];
  for (const order of completedOrders.filter(isFilledBrokerOrder)) {
    const parentId = readText(order.parentId);
    const parent = parentId ? orders.find((other) => orderIdOf(other) === parentId) : undefined;
    const signal = day.signals.get(signalIdOfOrder(order) ?? signalIdOfOrder(parent));
    if (!signal || !isEntryOf(day.strategy, signal)) continue;
    if (order.action === entryActionOf(signal)) continue;
    const isEntryOrder = (other: BrokerOrder) =>
      signalIdOfOrder(other) === signal.id &&
      isFilledBrokerOrder(other) &&
      other.action === entryActionOf(signal) &&
      (other.role === 'parent' || !other.parentId);
    const entry = signalIdOfOrder(parent) === signal.id ? parent : orders.find(isEntryOrder);
    record(day, { signal, entry: entry && fillOfOrder(entry), exit: fillOfOrder(order) }, 'fill');
  }
}

/**
 * Other exits. Those from an exit signal always count, those by hand if the broker reports their
 * P&L. They are paired first in, first out with today's entries.
 */
function reconcileExecutions(day: Day): void {
  const openOrderIds = new Set(day.trades.openOrders.map(orderIdOf));
  const findSignal = createSignalFinder(day.trades, [...day.signals.values()]);
  const entries: { signal: StrategySignal; entry: OrderFill; remaining: number }[] = [];
  for (const fill of aggregateBrokerExecutions(day.trades.executions)) {
    const named = findSignal({ orderId: fill.orderId, orderRef: fill.reference });
    // Another strategy's order closes nothing of this one, even in the same symbol.
    if (named && named.strategyId !== day.strategy.id) continue;
    const own = named?.kind === 'entry' ? named : undefined;
    if (own && fill.action === entryActionOf(own)) {
      const isRightSymbol = isSameSymbol(fill.symbol, own.symbol ?? '');
      if (isRightSymbol) entries.push({ signal: own, entry: fill, remaining: fill.quantity });
      continue;
    }
    if (!named && !fill.hasRealizedPnL) continue;
    const open = entries.find(
      ({ signal, entry, remaining }) =>
        remaining > 0 &&
        (!own || signal === own) &&
        isSameSymbol(entry.symbol, fill.symbol) &&
        timeMsOf(entry) <= timeMsOf(fill) &&
        entry.action !== fill.action,
    );
    const earlier = open ? undefined : day.signals.get(named?.entrySignalId ?? undefined);
    const signal = open?.signal ?? earlier;
    if (!signal) continue;
    const quantity = Math.min(fill.quantity, open?.remaining ?? signal.quantity ?? fill.quantity);
    if (open) open.remaining -= quantity;
    // Only its order says which leg this is, so it is left to the other pass.
    if (own && !readSignalReference(fill.reference).legEnding) continue;
    // A key is recorded once, so an order that may fill further has to wait.
    if (openOrderIds.has(fill.orderId)) continue;
    record(day, { signal, entry: open?.entry, exit: { ...fill, quantity } }, 'execution');
  }
}

export function reconcileBrokerClosedTrades(
  strategy: DeployedStrategy,
  trades: BrokerTrades | null | undefined,
): void {
  if (!trades || trades.completedOrders.length + trades.executions.length === 0) return;
  const signals = new Map(listSignals({ limit: MAX_SIGNALS }).map((signal) => [signal.id, signal]));
  reconcileCompletedOrders({ strategy, trades, signals });
  reconcileExecutions({ strategy, trades, signals });
}
