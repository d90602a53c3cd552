/** Validates and adds new orders. */
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { codedText } from '../../../shared/coded-texts';
import { InvalidInputError } from '../../../shared/errors';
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

type OrderTerms = Pick<SimulationOrder, 'symbol' | 'side' | 'orderType' | 'quantity'> &
  Partial<SimulationOrder>;

function addOrder(
  state: SimulationState,
  { orderRef, tif, outsideRth }: ManualOrderPayload,
  terms: OrderTerms,
  time: string,
): SimulationOrder {
  state.nextOrderSeq += 1;
  const order: SimulationOrder = {
    orderId: `SIM-${state.nextOrderSeq}`,
    clientOrderId: orderRef,
    orderRef,
    limitPrice: null,
    stopPrice: null,
    status: 'Submitted',
    filled: 0,
    avgFillPrice: null,
    parentId: null,
    role: 'parent',
    tif,
    outsideRth,
    orderClass: null,
    ocaGroupId: null,
    triggered: false,
    createdAt: time,
    updatedAt: time,
    filledAt: null,
    ...terms,
  };
  state.orders.push(order);
  return order;
}

/** Adds the take-profit and then the stop-loss, if requested. */
function addExits(
  state: SimulationState,
  payload: ManualOrderPayload,
  parent: SimulationOrder,
  time: string,
): void {
  const { takeProfitPrice, stopLossTriggerPrice, stopLossLimitPrice, stopLossQuantity } = payload;
  const addExit = (terms: Pick<SimulationOrder, 'role' | 'orderType'> & Partial<SimulationOrder>) =>
    addOrder(
      state,
      payload,
      {
        symbol: parent.symbol,
        side: parent.side === 'buy' ? 'sell' : 'buy',
        quantity: parent.quantity,
        status: parent.orderType === 'market' ? 'Submitted' : 'Held',
        parentId: parent.orderId,
        ocaGroupId: `OCA-${parent.orderId}`,
        orderClass: takeProfitPrice !== null && stopLossTriggerPrice !== null ? 'bracket' : 'oto',
        ...terms,
      },
      time,
    );
  if (takeProfitPrice !== null)
    addExit({ role: 'take-profit', orderType: 'limit', limitPrice: takeProfitPrice });
  if (stopLossTriggerPrice !== null)
    addExit({
      role: 'stop-loss',
      orderType: 'stop',
      quantity: stopLossQuantity || parent.quantity,
      stopPrice: stopLossTriggerPrice,
      limitPrice: stopLossLimitPrice ?? stopLossTriggerPrice,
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
  const terms = { symbol, side, orderType, quantity, limitPrice, stopPrice };
  addExits(state, payload, addOrder(state, payload, terms, time), time);
  const marketPrice = isMarket ? price : lastPrice;
  if (marketPrice !== null) matchOrders(state, symbol, marketPrice, context);
  // Else the new shares would be valued at the price of an earlier day.
  if (isMarket && lastPrice === null) {
    const previousClose = getPreviousClose(state, symbol, dateOf(time));
    takeContextPrice(state, symbol, { price, previousClose }, time);
  }
  return state.orders.slice(first);
}
