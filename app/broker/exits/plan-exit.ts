import { isSameAccount } from '../../shared/account-names';
import type { BrokerOrder } from '../../shared/broker-records';
import type { ManualOrderPayload, ManualOrderSummary } from '../../shared/manual-orders';
import type { PositionExitRequest } from '../../shared/position-exits';
import { readSignalReference, type StrategySignal } from '../../shared/python-strategy-signals';
import { isOrderOf } from '../../shared/strategy-order-rules';
import { isSameSymbol } from '../../shared/symbols';
import type { OpenAccount } from '../open-account';
import { findReference, type ExitPlan } from './closing-orders';
import { ExitObstacleError } from './exit-obstacles';
import { planPositionExit } from './plan-position-exit';
import { planSignalExit } from './plan-signal-exit';

/** A validated request. */
export interface PositionExit extends Pick<PositionExitRequest, 'account' | 'execution'> {
  /** Its quantity is still to be planned. */
  payload: ManualOrderPayload;
  summary: ManualOrderSummary;
  /** Null closes everything that is left. */
  quantity: number | null;
}

export interface PlanOptions {
  canFillAtOnce: boolean;
  cancelled: readonly BrokerOrder[];
  /** Other orders have given way already. */
  hasRoom: boolean;
}

/** Reads the account afresh and plans the exit, as if the cancelled orders were gone. */
export async function planExit(
  account: OpenAccount,
  exit: PositionExit,
  { canFillAtOnce, cancelled, hasRoom }: PlanOptions,
  readSignals: () => StrategySignal[],
) {
  const { symbol, orderRef } = exit.payload;
  // Orders before the position, so that a stop-loss which fills in between shows in the position.
  const trades = await account.getDailyTrades();
  const snapshot = await account.getPositions();
  if (!isSameAccount(snapshot, exit.account)) throw new ExitObstacleError('otherAccount');

  const openOrders = trades.openOrders.filter(
    (order) =>
      isSameSymbol(order.symbol, symbol) &&
      !cancelled.some(({ orderId }) => orderId === order.orderId),
  );
  const held = snapshot.positions.find((one) => isSameSymbol(one.symbol, symbol));
  const terms = { ...exit.payload, quantity: exit.quantity, canFillAtOnce };
  const { signalId } = readSignalReference(orderRef);
  let planned: ExitPlan;
  if (signalId) {
    const signals = readSignals();
    const signal = signals.find(({ id }) => id === signalId);
    if (!signal) throw new ExitObstacleError('signalUnknown');
    const shared = { account: snapshot, trades: { ...trades, openOrders }, signals };
    planned = planSignalExit(terms, signal, symbol, shared);
  } else {
    const strategyId = hasRoom ? undefined : exit.execution?.strategyId;
    const isOwn = (order: BrokerOrder) =>
      strategyId !== undefined && isOrderOf(strategyId, findReference(order, trades));
    planned = planPositionExit(terms, { position: held?.position ?? 0, openOrders, isOwn });
  }
  if ('obstacle' in planned) throw new ExitObstacleError(planned.obstacle);
  return { ...planned, holder: snapshot, averageCost: held?.averageCost ?? null };
}
