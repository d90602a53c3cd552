/** Schemas of the Alpaca trading API replies, limited to the fields in use. Amounts are strings. */
import * as z from 'zod';

const text = z.string().nullish();
const amount = z.union([z.string(), z.number()]).nullish();

/**
 * Only the id is required: one incomplete order must not hide the others, nor make a placed order
 * look failed.
 */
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
  /** The dollar amount of an order that has no quantity. */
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
  /** When Alpaca rejected it. An exit sent in the evening may be rejected after the next open. */
  failed_at: text,
  replaced_at: text,
  /** The id of the order that this one replaced. */
  replaces: text,
  replaced_by: text,
  /** The exits of a bracket, or the legs of an option spread. */
  get legs() {
    return z.array(orderSchema).nullish();
  },
});
export type AlpacaOrder = z.infer<typeof orderSchema>;

/** What an order has traded at one moment. */
export const fillSchema = z.looseObject({
  id: z.string(),
  order_id: z.string(),
  qty: z.coerce.number(),
  price: z.coerce.number(),
});
export type AlpacaFill = z.infer<typeof fillSchema>;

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
  /** The day's deposits and withdrawals. */
  intraday_adjustments: amount,
  buying_power: amount,
  cash: amount,
  unrealized_intraday_pl: amount,
  trading_blocked: z.boolean().nullish(),
  account_blocked: z.boolean().nullish(),
  /** The user's own setting. */
  trade_suspended_by_user: z.boolean().nullish(),
});
export type AlpacaAccount = z.infer<typeof accountSchema>;
