/** The ticket's messages about an order that another screen has passed in. */
import { sideOf } from '../../../shared/exit-cover';
import type { Translate } from '../../foundation/i18n';
import { writeOrderId } from '../order-id';
import { formatOrderPrice } from '../order-prices';
import type { OrderEditRequest } from '../types';

/** Translated when it is rendered. */
export interface TicketMessage {
  /** After an order was sent, a warning means that it was accepted: resending would duplicate it. */
  tone: 'success' | 'warning' | 'error';
  write: (t: Translate) => string;
  /** Nothing was sent, perhaps because the broker couldn't be reached. */
  isNotSent?: boolean;
  /** The order's symbol where the text may lack it, as a broker's rejection does. */
  symbol?: string;
}

/** The source of a prefill that comes from an approved signal of a Python strategy. */
export const strategySignalSource = 'python_strategy_signal';

export function notSentYet(edit: OrderEditRequest): TicketMessage {
  const { orderId, quantity, symbol, newPrice, originalPrice } = edit;
  return {
    tone: 'warning',
    write: (t) =>
      t('tradingOrders.notSentYet', {
        id: writeOrderId(orderId),
        action: t(`tradingOrders.side.${sideOf(edit)}`),
        quantity,
        symbol,
        newPrice: formatOrderPrice(newPrice),
        originalPrice: formatOrderPrice(originalPrice),
      }),
  };
}

export function prefilled(source: string): TicketMessage {
  return {
    tone: 'success',
    write: (t) =>
      source === strategySignalSource
        ? t('tradingOrders.prefilledFromPythonStrategySignal')
        : t('tradingOrders.prefilledFrom', { source }),
  };
}
