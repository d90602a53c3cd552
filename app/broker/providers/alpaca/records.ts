/** What Alpaca's trading API answers, as far as it is read here. Its amounts come as text. */
import * as z from 'zod';

const text = z.string().nullish();
const amount = z.union([z.string(), z.number()]).nullish();

/** Only the id is sure: an order without a date must not hide the others, or seem never placed. */
export const orderSchema = z.looseObject({
  id: z.string(),
  client_order_id: text,
  symbol: text,
  side: text,
  type: text,
  status: text,
  order_class: text,
  time_in_force: text,
  extended_hours: z.boolean().nullish(),
  qty: amount,
  /** Dollars, of an order that buys for so much. */
  notional: amount,
  filled_qty: amount,
  filled_avg_price: amount,
  limit_price: amount,
  stop_price: amount,
  created_at: text,
  submitted_at: text,
  updated_at: text,
  filled_at: text,
  canceled_at: text,
  expired_at: text,
  replaced_at: text,
  /** The id of the order that this one changes. */
  replaces: text,
  /** The exits of a bracket, beside their parent. */
  get legs() {
    return z.array(orderSchema).nullish();
  },
});
export type AlpacaOrder = z.infer<typeof orderSchema>;

export const positionSchema = z.looseObject({
  symbol: z.string(),
  side: text,
  qty: amount,
  current_price: amount,
  market_value: amount,
  avg_entry_price: amount,
  unrealized_pl: amount,
  unrealized_intraday_pl: amount,
  asset_class: text,
  exchange: text,
});
export type AlpacaPosition = z.infer<typeof positionSchema>;

export const accountSchema = z.looseObject({
  id: z.string(),
  account_number: text,
  currency: text,
  equity: amount,
  portfolio_value: amount,
  last_equity: amount,
  /** Deposits and withdrawals of the day. */
  intraday_adjustments: amount,
  buying_power: amount,
  cash: amount,
  unrealized_intraday_pl: amount,
});
export type AlpacaAccount = z.infer<typeof accountSchema>;
