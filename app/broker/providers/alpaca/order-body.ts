/*
 * Turns a manual order into the JSON body of Alpaca's order request. `buildOrderBody` checks the
 * symbol, the exit size and the combination of terms first and throws before a body exists, so an
 * unsuitable order is never sent. `toText` and `orderClassOf` also serve the code that changes
 * orders, so both write prices and classes alike.
 */
import { brokerTraits } from '../../../shared/broker-traits';
import { codedText } from '../../../shared/coded-texts';
import { AppError } from '../../../shared/errors';
import { isOptionCode } from '../../../shared/instruments';
import { type ManualOrderPayload, type OrderType } from '../../../shared/manual-orders';
import { canonicalSymbol } from '../../../shared/symbols';
import { assertExitFits } from '../../exit-size';
import { toClientOrderId } from './order-reference';

/**
 * A stop goes out as a stop-limit, so its body needs a limit price beside the trigger.
 */
const alpacaTypes: Record<OrderType, string> = {
  market: 'market',
  limit: 'limit',
  stop: 'stop_limit',
};
/**
 * Any other value falls back to `day` instead of being refused.
 */
const timesInForce = ['day', 'gtc', 'opg', 'cls', 'ioc', 'fok'];

/** Alpaca expects all numbers as strings. */
export function toText(price: number | null): string | undefined {
  return price === null ? undefined : String(price);
}

/** Takes both exits, each of which may be missing. */
export const orderClassOf = (exits: readonly unknown[]): string | undefined =>
  [undefined, 'oto', 'bracket'][exits.filter((exit) => exit != null).length];

function readStockSymbol(symbol: string): string {
  // Alpaca writes share classes with a dot, as in BRK.B.
  const spelled = canonicalSymbol(symbol);
  // Option codes consist of capitals and digits too, so the pattern alone would let them through.
  if (/^[A-Z][A-Z0-9.]*$/.test(spelled) && !isOptionCode(spelled)) return spelled;
  throw new AppError(codedText('ALPACA_STOCKS_ONLY', { symbol }));
}

/** Builds the request body of an order with up to two exits. Undefined fields are omitted. */
export function buildOrderBody(payload: ManualOrderPayload, now: number): Record<string, unknown> {
  const { orderType, limitPrice, stopPrice, takeProfitPrice, stopLossTriggerPrice } = payload;
  const symbol = readStockSymbol(payload.symbol);
  assertExitFits(payload.stopLossQuantity ?? 0, payload.quantity, symbol);
  const tif = payload.tif.trim().toLowerCase();
  const { alpaca: support } = brokerTraits;
  const extendedHours = support.extendedHours.includes(orderType) && payload.outsideRth;
  // One exit of either kind gives `oto`, two give `bracket`, none leaves the class out.
  const orderClass = orderClassOf([takeProfitPrice, stopLossTriggerPrice]);
  if (orderClass && extendedHours) {
    throw new AppError(codedText('ALPACA_EXITS_IN_EXTENDED_HOURS'));
  }
  if (orderClass && !support.bracketEntries.includes(orderType)) {
    throw new AppError(codedText('ALPACA_STOP_WITH_EXITS'));
  }
  // A stop without a limit price uses its trigger for both: with `stopPrice` 200, `limit_price`
  // and `stop_price` are '200'. A market order with neither price sends neither.
  return {
    symbol,
    qty: String(payload.quantity),
    side: payload.side,
    type: alpacaTypes[orderType],
    time_in_force: timesInForce.includes(tif) ? tif : 'day',
    limit_price: toText(limitPrice ?? stopPrice),
    stop_price: toText(stopPrice),
    extended_hours: extendedHours,
    client_order_id: toClientOrderId(payload.orderRef, now),
    order_class: orderClass,
    take_profit: takeProfitPrice === null ? undefined : { limit_price: toText(takeProfitPrice) },
    stop_loss:
      stopLossTriggerPrice === null
        ? undefined
        : {
            stop_price: toText(stopLossTriggerPrice),
            limit_price: toText(payload.stopLossLimitPrice),
          },
  };
}
