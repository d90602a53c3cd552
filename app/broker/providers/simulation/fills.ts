/** Applies a fill to the account. */
import { orderTypeLabels } from '../../../shared/manual-orders';
import { canonicalSymbol } from '../../../shared/symbols';
import { beginDay, noBaseline } from './daily-baseline';
import { LOWEST_PRICE, roundMoney, roundPrice } from './figures';
import { actions, isOpen } from './order-records';
import { tradePosition } from './position-trades';
import { getLastPrice } from './prices';
import {
  dateOf,
  type SimulationContext,
  type SimulationOrder,
  type SimulationState,
} from './state';

/** Returns the market price plus slippage, but never a price worse than the order's limit. */
function findFillPrice(
  { side, limitPrice }: SimulationOrder,
  marketPrice: number,
  slippageBps: number,
): number {
  const slippage = slippageBps / 10_000;
  const price =
    side === 'buy'
      ? Math.min(marketPrice * (1 + slippage), limitPrice ?? Infinity)
      : Math.max(marketPrice * (1 - slippage), limitPrice ?? 0);
  return Math.max(roundPrice(price), LOWEST_PRICE);
}

/** Fills a working order completely. The caller has checked the market price against its limit. */
export function fillOrder(
  state: SimulationState,
  order: SimulationOrder,
  marketPrice: number,
  { settings, time }: SimulationContext,
): void {
  const { orderId, symbol, side, quantity } = order;
  const price = findFillPrice(order, marketPrice, settings.slippageBps);
  const commission = roundMoney(quantity * settings.commissionPerShare);
  const signedQuantity = side === 'buy' ? quantity : -quantity;
  const key = canonicalSymbol(symbol);
  const before = state.positions[key] ?? {
    ...noBaseline,
    symbol,
    quantity: 0,
    averageCost: 0,
    realizedPnL: 0,
    openTime: null,
  };
  const { position, realized, dailyRealized } = tradePosition(
    beginDay(before, getLastPrice(state, symbol), dateOf(time)),
    { quantity: signedQuantity, price, time },
  );
  const realizedPnL = roundMoney(realized - commission);

  if (position) {
    const total = roundMoney(position.realizedPnL + realizedPnL);
    state.positions[key] = { ...position, realizedPnL: total };
  } else {
    delete state.positions[key];
  }
  state.cash = roundMoney(state.cash - signedQuantity * price - commission);
  state.realizedPnL = roundMoney(state.realizedPnL + realizedPnL);
  state.totalCommissions = roundMoney(state.totalCommissions + commission);
  state.nextExecSeq += 1;
  state.executions.push({
    execId: `SIM-FILL-${state.nextExecSeq}`,
    orderId,
    brokerOrderId: orderId,
    // All fills of a position use one spelling, or the reports would list it twice.
    symbol: before.symbol,
    action: actions[side],
    quantity,
    price,
    avgPrice: price,
    cumQty: quantity,
    execTime: time,
    commission,
    realizedPnL,
    dailyRealizedPnL: roundMoney(dailyRealized - commission),
    orderRef: order.orderRef,
    orderTime: order.createdAt,
    orderType: orderTypeLabels[order.orderType],
    account: state.accountId,
    epochId: state.epochId,
  });
  settle(state, order, price, time);
}

/**
 * Marks the order as filled, activates its held exits, and cancels the other orders of its OCA
 * group.
 */
function settle(
  state: SimulationState,
  filled: SimulationOrder,
  price: number,
  time: string,
): void {
  const { orderId, ocaGroupId, quantity } = filled;
  for (const [index, order] of state.orders.entries()) {
    const change = (changes: Partial<SimulationOrder>) => {
      state.orders[index] = { ...order, ...changes, updatedAt: time };
    };
    if (order.orderId === orderId) {
      change({ status: 'Filled', quantity, filled: quantity, avgFillPrice: price, filledAt: time });
    } else if (order.parentId === orderId && order.status === 'Held') {
      change({ status: 'Submitted' });
    } else if (ocaGroupId && order.ocaGroupId === ocaGroupId && isOpen(order)) {
      change({ status: 'Cancelled' });
    }
  }
}
