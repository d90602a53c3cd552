import type { BrokerOrder } from '../../shared/broker-records';
import type { OrderSide, OrderType } from '../../shared/manual-orders';

/** A working order on its way to the ticket, to be changed there. */
export interface OrderEditRequest extends Pick<BrokerOrder, 'orderId' | 'symbol' | 'action'> {
  orderType: OrderType;
  /** Of the whole order, what is filled included. */
  quantity: number;
  /** The price that moves: a stop order's trigger, any other order's limit. */
  newPrice: number;
  originalPrice: number;
}

/** A new order that another screen suggests. It is sent only by the user, from the ticket. */
export interface OrderPrefill {
  symbol: string;
  side: OrderSide;
  orderType: OrderType;
  quantity?: number | null;
  limitPrice?: number | null;
  stopPrice?: number | null;
  takeProfitPercent?: number | null;
  stopLossPercent?: number | null;
  /** Where it comes from, `python_strategy_signal` for example. */
  source?: string | null;
  strategySignalId?: string | null;
  strategyId?: string | null;
  /** The order of an exit signal is checked against the position before it is sent. */
  kind?: 'entry' | 'exit';
}
