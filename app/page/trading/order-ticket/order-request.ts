/** The order as it is sent. What it does to the position decides when it may fill, and how long it lasts. Pure. */
import type { BrokerId } from '../../../shared/broker-records';
import { brokerTraits } from '../../../shared/broker-traits';
import { countShares, isStopOrder } from '../../../shared/exit-cover';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import { findOrderEnd, timeInForceOf } from '../../../shared/order-day-end';
import { isSentAtMarket } from '../../../shared/strategy-order-rules';
import { isCryptoPair } from '../../../shared/symbols';
import type { TicketFigures } from './order-figures';
import { coverOfHost, signalOf, type Ticket, type TicketHost } from './ticket';

export function decideTerms(
  ticket: Ticket,
  { quantity, takeProfit, stopLoss }: TicketFigures,
  host: TicketHost,
  broker: BrokerId,
  now: number,
) {
  const { symbol } = host;
  const { side, orderType, locksPrice } = ticket;
  const { held: closable, exits } = coverOfHost(host, side);
  const signal = signalOf(ticket);
  const entryRef = signal && !signal.isExit ? signal.orderRef : null;
  const closesOnly = signal ? signal.isExit : quantity <= closable;
  const isStopLoss = orderType === 'stop' && closesOnly;
  const isSecondStop = isStopLoss && countShares(exits.filter(isStopOrder)) + quantity > closable;
  // In thin trade, a dip of some minutes would set off a stop-loss. A strategy enters only while its stop-loss works.
  const outsideRth =
    brokerTraits[broker].hasExtendedBrackets && (isCryptoPair(symbol) || !(isStopLoss || entryRef));
  const tif = timeInForceOf({
    orderType,
    // While the app is closed, nothing ties a second stop-loss to the first one.
    closesOnly: closesOnly && !isSecondStop,
    enableTakeProfit: takeProfit !== null,
    enableStopLoss: stopLoss !== null,
  });
  const orderTime = new Date(now).toISOString();
  return {
    /** The shares of the position that an order on this side can close. */
    closable,
    /** The open orders that close them already. */
    exits,
    /** It opens no position. */
    closesOnly,
    /** It is a stop-loss for shares that another one protects already. */
    isSecondStop,
    /** It fills at whatever the price is. */
    isAtMarket: isSentAtMarket({ orderType, lockCapturedPrice: locksPrice }),
    /** It may fill outside regular hours. */
    outsideRth,
    tif,
    /** When it ends unless it has filled; null if it doesn't. */
    end: findOrderEnd({ symbol, outsideRth, tif, orderRef: entryRef, orderTime }, broker),
  };
}

export type TicketTerms = ReturnType<typeof decideTerms>;

/** Prices go out as typed or computed; the server rounds them to what can be traded. */
export function buildOrderRequest(
  symbol: string,
  ticket: Ticket,
  figures: TicketFigures,
  { outsideRth, tif, closesOnly }: Pick<TicketTerms, 'outsideRth' | 'tif' | 'closesOnly'>,
): ManualOrderRequest {
  const { side, orderType, locksPrice } = ticket;
  const { quantity, price, takeProfit, stopLoss, stopLossLimit } = figures;
  const signal = signalOf(ticket);
  const isLocked = orderType === 'limit' || (orderType === 'market' && locksPrice);
  return {
    symbol,
    side,
    orderType,
    quantity,
    limitPrice: orderType === 'market' ? null : stopLoss ? price : (stopLossLimit ?? price),
    stopPrice: orderType === 'stop' ? price : null,
    referencePrice: price,
    capturedPrice: isLocked ? price : null,
    lockCapturedPrice: isLocked,
    includeOutsideRth: outsideRth,
    outsideRth,
    enableTakeProfit: takeProfit !== null,
    ...(takeProfit && {
      takeProfit: {
        enabled: true,
        percent: Number(ticket.takeProfit.percent),
        targetPrice: takeProfit.price,
      },
    }),
    enableStopLoss: stopLoss !== null,
    ...(stopLoss && {
      stopLoss: {
        enabled: true,
        percent: Number(ticket.stopLoss.percent),
        triggerPrice: stopLoss.price,
        limitPrice: stopLossLimit,
      },
    }),
    ...(signal && { orderRef: signal.orderRef }),
    tif,
    ...(closesOnly && { closesOnly }),
  };
}
