/** Validates and adds new orders. */
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { codedText } from '../../../shared/coded-texts';
import { InvalidInputError } from '../../../shared/errors';
import { toExitReference } from '../../../shared/exit-cover';
import { normalizeSymbol } from '../../../shared/symbols';
import { assertBuyingPower } from './buying-power';
import { LOWEST_PRICE } from './figures';
import { matchOrders } from './matching';
import { getPreviousClose, getTradablePrice, takeContextPrice } from './prices';
import {
  dateOf,
  type SimulationContext,
  type SimulationOrder,
  type SimulationState,
} from './state';

/** Adds an order, then its take-profit and its stop-loss, if it has them. */
function addOrders(state: SimulationState, payload: ManualOrderPayload, time: string): void {
  const { side, orderType, quantity, orderRef, takeProfitPrice, stopLossTriggerPrice } = payload;
  const add = (terms?: Partial<SimulationOrder>): string => {
    state.nextOrderSeq += 1;
    const orderId = `SIM-${state.nextOrderSeq}`;
    state.orders.push({
      orderId,
      clientOrderId: orderRef,
      orderRef,
      symbol: normalizeSymbol(payload.symbol),
      side,
      orderType,
      quantity,
      limitPrice: payload.limitPrice,
      stopPrice: payload.stopPrice,
      status: 'Submitted',
      filled: 0,
      avgFillPrice: null,
      parentId: null,
      role: 'parent',
      tif: payload.tif,
      outsideRth: payload.outsideRth,
      orderClass: null,
      ocaGroupId: null,
      triggered: false,
      createdAt: time,
      updatedAt: time,
      filledAt: null,
      ...terms,
    });
    return orderId;
  };

  const parentId = add();
  const exit: Partial<SimulationOrder> = {
    side: side === 'buy' ? 'sell' : 'buy',
    status: orderType === 'market' ? 'Submitted' : 'Held',
    parentId,
    ocaGroupId: `OCA-${parentId}`,
    orderClass: takeProfitPrice !== null && stopLossTriggerPrice !== null ? 'bracket' : 'oto',
  };
  if (takeProfitPrice !== null) {
    add({
      ...exit,
      role: 'take-profit',
      orderRef: toExitReference(orderRef, 'take-profit'),
      orderType: 'limit',
      limitPrice: takeProfitPrice,
      stopPrice: null,
    });
  }
  if (stopLossTriggerPrice !== null)
    add({
      ...exit,
      role: 'stop-loss',
      orderRef: toExitReference(orderRef, 'stop-loss'),
      orderType: 'stop',
      quantity: payload.stopLossQuantity || quantity,
      stopPrice: stopLossTriggerPrice,
      limitPrice: payload.stopLossLimitPrice ?? stopLossTriggerPrice,
      outsideRth: false,
    });
}

/** Returns the new orders, the parent first, after matching them against the last price. */
export function submitOrder(
  state: SimulationState,
  payload: ManualOrderPayload,
  context: SimulationContext,
): SimulationOrder[] {
  const { side, orderType, quantity, limitPrice, stopPrice } = payload;
  const { time } = context;
  const symbol = normalizeSymbol(payload.symbol);
  if (!symbol) throw new InvalidInputError('Symbol is required.');
  if (!(quantity > 0)) throw new InvalidInputError('Quantity must be positive.');
  const isMarket = orderType === 'market';
  const lastPrice = getTradablePrice(state, symbol, time);
  const reference = lastPrice ?? payload.capturedPrice ?? payload.referencePrice;
  const price = isMarket ? reference : (limitPrice ?? stopPrice ?? reference);
  if (price === null || price < LOWEST_PRICE) {
    throw new InvalidInputError(codedText('SIMULATION_NO_PRICE', { symbol }));
  }
  assertBuyingPower(state, { symbol, side, quantity }, price, context);

  const first = state.orders.length;
  addOrders(state, payload, time);
  const marketPrice = isMarket ? price : lastPrice;
  if (marketPrice !== null) matchOrders(state, symbol, marketPrice, context);
  // Else the new shares would be valued at the price of an earlier day.
  if (isMarket && lastPrice === null) {
    const previousClose = getPreviousClose(state, symbol, dateOf(time));
    takeContextPrice(state, symbol, { price, previousClose }, time);
  }
  return state.orders.slice(first);
}
