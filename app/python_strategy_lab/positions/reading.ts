/** Reads from the broker's orders and fills what each strategy has traded in one symbol. */
import type { BrokerExecution, BrokerOrder, OrderAction } from '../../shared/broker-records';
import { etDateOf } from '../../shared/market-time';
import { readSignalReference, type StrategySignal } from '../../shared/python-strategy-signals';
import { createSignalFinder } from '../../shared/signal-fills';
import { hasEndedEarly } from '../../shared/submitted-orders';
import { isSameSymbol } from '../../shared/symbols';
import type { AccountReading } from '../../shared/python-strategy-feeds';
import { positiveOr } from '../numbers';
import { listSignals } from '../storage/signals';
import type { OrderFill } from './balance';
import type { Reading } from './ledger';

type Order = Pick<BrokerOrder, 'orderId' | 'action' | 'orderRef'>;

const signed = (action: OrderAction, quantity: number) =>
  action === 'SELL' ? -quantity : quantity;

const actionOf = ({ side }: StrategySignal): OrderAction => (side === 'sell' ? 'SELL' : 'BUY');

function causeOf(
  signal: StrategySignal | undefined,
  action: OrderAction,
): Pick<OrderFill, 'cause'> | undefined {
  if (!signal?.strategyId) return undefined;
  const { id: signalId, strategyId, kind } = signal;
  const isEntry = kind === 'entry' && action === actionOf(signal);
  return { cause: { signalId, strategyId, isEntry } };
}

/** `earlier` lists fills of days that nobody has followed to their end. */
export function readSymbol(
  symbol: string,
  { positions, trades }: AccountReading,
  earlier: BrokerExecution[] = [],
): Reading {
  const isOfSymbol = (one: { symbol: string | null }) => isSameSymbol(one.symbol ?? '', symbol);
  const signals = listSignals();
  const findSignal = createSignalFinder(signals);
  const { openOrders, completedOrders, executions } = trades;
  const orders = [...openOrders, ...completedOrders];
  const roles = new Map(orders.map(({ orderId, role }) => [String(orderId), role]));
  const hasExits = ({ orderId, action }: Order) =>
    orders.some((leg) => String(leg.parentId) === String(orderId) && leg.action !== action);
  const describe = (order: Order) => {
    const { legEnding } = readSignalReference(order.orderRef);
    const role = roles.get(String(order.orderId));
    const isTarget = legEnding === '-TP' || role === 'take-profit';
    const isStop = legEnding === '-SL' || role === 'stop-loss';
    return {
      orderId: String(order.orderId),
      reason: isTarget ? 'broker_take_profit' : isStop ? 'broker_stop_loss' : 'broker_exit',
      ...causeOf(findSignal(order), order.action),
      // Its exits may have ended when the next reading comes.
      ...(hasExits(order) && { hasExits: true }),
    };
  };

  const toFills = (list: BrokerExecution[]) => {
    const fills = new Map<string, OrderFill & { price: number }>();
    for (const execution of list.filter(isOfSymbol)) {
      const { action, price, isEstimated, execTime: time } = execution;
      const shares = signed(action, execution.quantity);
      const order = describe(execution);
      const known = fills.get(order.orderId) ?? { ...order, shares: 0, price, time };
      known.shares += shares;
      known.price += ((price - known.price) * shares) / known.shares;
      if (time < known.time) known.time = time;
      if (isEstimated) known.isEstimated = true;
      fills.set(order.orderId, known);
    }
    return [...fills.values()];
  };
  const held = positions.find(isOfSymbol);
  const now = new Date();
  const date = etDateOf(now)!;
  // A computer may have slept for a night since the broker was asked.
  const isOfToday = ({ execTime }: BrokerExecution) => etDateOf(execTime) === date;
  const listed = [...new Map([...executions, ...earlier].map((one) => [one.execId, one])).values()];
  return {
    time: now.toISOString(),
    date,
    shares: held?.position ?? 0,
    averageCost: positiveOr(held?.averageCost, null),
    fills: toFills(listed.filter(isOfToday)),
    earlierFills: toFills(listed.filter((one) => !isOfToday(one))),
    resting: openOrders
      .filter((order) => isOfSymbol(order) && !hasEndedEarly(order.status))
      .map((order) => ({
        ...describe(order),
        shares: signed(order.action, order.remaining),
        price: order.auxPrice ?? order.lmtPrice,
        time: order.orderTime ?? '',
      })),
    filled: completedOrders.filter((order) => isOfSymbol(order) && order.filled > 0).map(describe),
    approved: signals
      .filter((signal) => signal.status === 'approved' && isOfSymbol(signal))
      .map((signal) => ({
        orderId: signal.id,
        shares: signed(actionOf(signal), signal.quantity ?? 0),
        price: signal.price,
        time: signal.createdAt,
        reason: 'broker_exit',
        ...causeOf(signal, actionOf(signal)),
      })),
  };
}
