/*
 * Turns the unknown body of an order or replacement request into complete order terms, or refuses
 * it with an `AlpacaError`. A schema first checks the shape and converts numbers; the fields then
 * become `OrderTerms`, whose combination `checkTerms` judges. Entry orders, their legs and
 * replacements pass that same check, so a rule added there binds all three. Nothing is stored
 * here: the caller gets plain terms.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { AlpacaError, unprocessable } from './errors';
import { roundShares, type OrderTerms } from './orders';

/**
 * Text such as '1.50' becomes a number. NaN and 0 both fail the comparison, so a price that passes
 * is truthy and later checks may read a falsy one as absent.
 */
const number = z
  .union([z.string(), z.number()])
  .transform(Number)
  .refine((value) => value > 0, 'expected a number above 0');

const orderBody = z.object({
  symbol: z.string().min(1),
  qty: number.optional(),
  notional: number.optional(),
  side: z.enum(['buy', 'sell']),
  type: z.enum(['market', 'limit', 'stop', 'stop_limit']),
  time_in_force: z.enum(['day', 'gtc', 'opg', 'cls', 'ioc', 'fok']),
  limit_price: number.optional(),
  stop_price: number.optional(),
  extended_hours: z.boolean().default(false),
  client_order_id: z.string().max(128).optional(),
  order_class: z.enum(['', 'simple', 'bracket', 'oto']).default('simple'),
  take_profit: z.object({ limit_price: number }).optional(),
  stop_loss: z.object({ stop_price: number, limit_price: number.optional() }).optional(),
});

/**
 * Symbol, side and type aren't listed, so the schema drops them from the body and a replacement
 * keeps those of the current order.
 */
const replacementBody = z.object({
  qty: number.optional(),
  limit_price: number.optional(),
  stop_price: number.optional(),
  time_in_force: z.enum(['day', 'gtc', 'opg', 'cls', 'ioc', 'fok']).optional(),
  client_order_id: z.string().max(128).optional(),
});

export interface OrderRequest {
  terms: OrderTerms;
  orderClass: 'simple' | 'bracket' | 'oto';
  takeProfit: OrderTerms | null;
  stopLoss: OrderTerms | null;
}

/**
 * Reports only the first problem, led by its path, such as `take_profit.limit_price`. A problem
 * with the body as a whole has an empty path and is led by `body`.
 */
function parse<Schema extends z.ZodType>(schema: Schema, body: unknown): z.output<Schema> {
  const result = schema.safeParse(body);
  if (result.success) return result.data;
  const [issue] = result.error.issues;
  throw new AlpacaError(422, 40010001, `${issue?.path.join('.') || 'body'}: ${issue?.message}`);
}

function checkPrice(name: string, price: number | null | undefined): void {
  if (!price) return;
  // Two decimals from 1 dollar up, four below: 0.1234 survives the rounding unchanged and passes,
  // while 10.125 becomes another number and is refused.
  const decimals = price < 1 ? 4 : 2;
  if (Number(price.toFixed(decimals)) !== price) {
    throw unprocessable(
      `invalid ${name} ${price}. sub-penny increment does not fulfill minimum pricing criteria`,
    );
  }
}

export const isFractional = ({ quantity, notional }: OrderTerms) =>
  notional !== null || quantity % 1 !== 0;

function checkTerms(terms: OrderTerms): void {
  const { type, limitPrice, stopPrice, extendedHours, timeInForce } = terms;
  const needsLimit = type === 'limit' || type === 'stop_limit';
  const needsStop = type === 'stop' || type === 'stop_limit';
  if (needsLimit && !limitPrice) throw unprocessable(`${type} orders require limit_price`);
  if (!needsLimit && limitPrice) throw unprocessable(`${type} orders must not have limit_price`);
  if (needsStop && !stopPrice) throw unprocessable(`${type} orders require stop_price`);
  if (!needsStop && stopPrice) throw unprocessable(`${type} orders must not have stop_price`);
  checkPrice('limit_price', limitPrice);
  checkPrice('stop_price', stopPrice);
  const lasts = timeInForce === 'day' || timeInForce === 'gtc';
  if (extendedHours && (type !== 'limit' || !lasts)) {
    throw unprocessable('extended hours order must be DAY or GTC limit orders');
  }
  if (isFractional(terms) && timeInForce !== 'day') {
    throw unprocessable('fractional orders must be DAY orders');
  }
}

/** `findPrice` returns the present price, by which an amount becomes a quantity. */
export function readOrderRequest(
  body: unknown,
  findPrice: (symbol: string) => number,
): OrderRequest {
  const order = parse(orderBody, body);
  const { qty, notional = null } = order;
  // True both when neither is given and when both are. Past this check a missing `qty` means that
  // `notional` is set, so 500 dollars at a price of 400 become 1.25 shares.
  if ((qty === undefined) === (notional === null)) {
    throw unprocessable('exactly one of qty and notional is required');
  }
  const terms: OrderTerms = {
    symbol: order.symbol,
    quantity: qty ?? roundShares(notional! / findPrice(order.symbol)),
    notional,
    side: order.side,
    type: order.type,
    timeInForce: order.time_in_force,
    limitPrice: order.limit_price ?? null,
    stopPrice: order.stop_price ?? null,
    extendedHours: order.extended_hours,
    clientOrderId: order.client_order_id ?? randomUUID(),
  };
  checkTerms(terms);
  const orderClass = order.order_class || 'simple';
  const { take_profit: profit, stop_loss: loss } = order;
  const legCount = Number(Boolean(profit)) + Number(Boolean(loss));
  const expected = { simple: 0, oto: 1, bracket: 2 }[orderClass];
  if (legCount !== expected) {
    throw unprocessable(`${orderClass} orders take ${expected} of take_profit and stop_loss`);
  }
  if (legCount > 0 && isFractional(terms)) {
    throw unprocessable('fractional orders must be simple orders');
  }
  if (legCount > 0 && terms.type !== 'market' && terms.type !== 'limit') {
    throw unprocessable(`${orderClass} orders need a market or limit order as their entry`);
  }
  if (legCount > 0 && (terms.extendedHours || !['day', 'gtc'].includes(terms.timeInForce))) {
    throw unprocessable(`${orderClass} orders must be DAY or GTC orders in regular hours`);
  }
  // For a buy, a profit at 110 and a stop at 95 give 15 and pass; for a sell they give -15 and are
  // refused, as are equal prices.
  const direction = terms.side === 'buy' ? 1 : -1;
  if (profit && loss && direction * (profit.limit_price - loss.stop_price) <= 0) {
    throw unprocessable('take_profit.limit_price must be beyond stop_loss.stop_price');
  }
  // A leg closes what the entry opens: same quantity, opposite side, its own client ID. Callers
  // pass both prices, even as null, because the entry's limit price would otherwise be copied and
  // a plain stop would fail `checkTerms`.
  const leg = (leggedTerms: Pick<OrderTerms, 'type' | 'limitPrice' | 'stopPrice'>): OrderTerms => {
    const side = terms.side === 'buy' ? 'sell' : 'buy';
    const legTerms = { ...terms, ...leggedTerms, side, clientOrderId: randomUUID() } as const;
    checkTerms(legTerms);
    return legTerms;
  };
  return {
    terms,
    orderClass,
    takeProfit: profit
      ? leg({ type: 'limit', limitPrice: profit.limit_price, stopPrice: null })
      : null,
    stopLoss: loss
      ? leg({
          type: loss.limit_price ? 'stop_limit' : 'stop',
          limitPrice: loss.limit_price ?? null,
          stopPrice: loss.stop_price,
        })
      : null,
  };
}

/** The order's fields after a replacement. */
export function readReplacement(current: OrderTerms, filled: number, body: unknown): OrderTerms {
  const changes = parse(replacementBody, body);
  const terms: OrderTerms = {
    ...current,
    quantity: changes.qty ?? current.quantity,
    limitPrice: changes.limit_price ?? current.limitPrice,
    stopPrice: changes.stop_price ?? current.stopPrice,
    timeInForce: changes.time_in_force ?? current.timeInForce,
    clientOrderId: changes.client_order_id ?? randomUUID(),
  };
  // Checks the merged terms, so a `stop_price` added to a limit order is refused even though the
  // body alone is well formed.
  checkTerms(terms);
  if (terms.quantity <= filled) throw unprocessable('qty must be above the filled quantity');
  return terms;
}
