/** What the user's input changes in the ticket, besides the field itself. */
import type { OrderSide } from '../../../shared/manual-orders';
import type { Ticket } from './order-logic';

export const chooseSide = (side: OrderSide): Partial<Ticket> => ({
  side,
  closingSide: null,
  followsPosition: false,
});

export const enterQuantity = (quantity: string): Partial<Ticket> => ({
  quantity,
  followsPosition: false,
});

export const enterPrice = (
  { orderType, prices }: Pick<Ticket, 'orderType' | 'prices'>,
  price: string,
): Partial<Ticket> => ({ prices: { ...prices, [orderType]: price }, followsMarket: false });
