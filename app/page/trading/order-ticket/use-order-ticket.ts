import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { BrokerActionResult, BrokerOrder } from '../../../shared/broker-records';
import type { ManualOrderRequest } from '../../../shared/manual-orders';
import { isSameSymbol } from '../../../shared/symbols';
import { apiHttp, ApiRequestError, closePosition, tradingApi } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';
import { createLogger } from '../../foundation/logger';
import { trackEvent } from '../../foundation/telemetry';
import type { OrderEditRequest } from '../types';
import {
  buildOrderRequest,
  computeFigures,
  consumeSignal,
  emptyTicket,
  followHost,
  type Ticket,
  type TicketHost,
} from './order-logic';
import { findOpenExits, findPassedExits } from './open-exits';
import { hasSentEntry } from './signal-entry';
import {
  accountChanged,
  callFailed,
  exitsPassed,
  failure,
  judgeExit,
  judgeReply,
  modified,
  type TicketMessage,
} from './ticket-messages';
import { useTradingAccount } from './use-trading-account';

const logger = createLogger('TradingOrdersPanel');

export interface OrderTicketProps extends TicketHost {
  /** Asks the host to drop `orderToEdit`. */
  onOrderEditComplete: () => void;
  /** Asks the host to drop `orderPrefill`. */
  onOrderPrefillConsumed: () => void;
}

async function changeOrder(
  edit: OrderEditRequest,
  price: number,
  quantity: number,
): Promise<TicketMessage> {
  const path = `/api/orders/${encodeURIComponent(edit.orderId)}/modify`;
  const reply = await apiHttp.post<BrokerActionResult>(path, { price, quantity });
  if (reply.success) return modified(edit, price, quantity);
  const reason = reply.message || reply.error;
  return failure((t) =>
    t('tradingOrders.modifyFailed', { message: reason || t('tradingOrders.unknownError') }),
  );
}

export function useOrderTicket(host: OrderTicketProps) {
  const { symbol, lastPrice, isShown, orderToEdit, orderPrefill } = host;
  const { account, findChange } = useTradingAccount();
  const [stored, setTicket] = useState(emptyTicket);
  const [isSending, setIsSending] = useState(false);

  const ticket = followHost(stored, host);
  if (ticket !== stored) setTicket(ticket);
  const figures = computeFigures(ticket, lastPrice, host.openPositionQuantity);
  const outsideRth = account.broker !== 'alpaca';
  const change = (fields: Partial<Ticket>) => setTicket((current) => ({ ...current, ...fields }));

  const latestHost = useRef(host);
  useLayoutEffect(() => {
    latestHost.current = host;
  });

  const { t } = useI18n();
  const isInView = useRef(false);
  useLayoutEffect(() => {
    isInView.current = isShown;
    return () => {
      isInView.current = false;
    };
  }, [isShown]);

  const consumedPrefill = ticket.prefill;
  useEffect(() => {
    if (!consumedPrefill) return;
    const { current } = latestHost;
    // The fields hold a new order now.
    if (current.orderToEdit) current.onOrderEditComplete();
    current.onOrderPrefillConsumed();
  }, [consumedPrefill]);

  useEffect(() => {
    for (const [name, request] of Object.entries({ orderToEdit, orderPrefill })) {
      if (!request || isSameSymbol(request.symbol, symbol)) continue;
      logger.warn(`Ignoring ${name} for different symbol: ${request.symbol} != ${symbol}`);
    }
  }, [orderToEdit, orderPrefill, symbol]);

  function logFailure(error: unknown, { mayBeOpen = false } = {}): TicketMessage {
    logger.error('Failed to submit order ticket', error);
    return callFailed(error, mayBeOpen);
  }

  function submit(request: ManualOrderRequest): Promise<TicketMessage> {
    return tradingApi.submitManualOrder(request).then(
      (reply) => judgeReply(request, reply),
      (error: unknown) => {
        const isAnswered = error instanceof ApiRequestError && error.status !== null;
        return logFailure(error, { mayBeOpen: !isAnswered });
      },
    );
  }

  /** Names the exits that the order leaves open. The list of open orders may still have `cancelled`. */
  function nameOpenExits(
    order: Pick<ManualOrderRequest, 'side' | 'quantity'>,
    cancelled: BrokerOrder[] = [],
  ): void {
    const gone = cancelled.map(({ orderId }) => orderId);
    const openOrders = host.openOrders.filter(({ orderId }) => !gone.includes(orderId));
    const exits = findOpenExits({ ...host, openOrders }, order);
    change({ openExitIds: exits.map(({ orderId }) => orderId) });
  }

  async function submitExit(request: ManualOrderRequest): Promise<TicketMessage> {
    const { broker, kind } = account;
    if (!kind || kind === 'notConnected') return failure((t) => t('tradingOrders.unableToRoute'));
    try {
      const reply = await closePosition({ ...request, account: { broker, tradingMode: kind } });
      if (reply.success) nameOpenExits(reply.order.summary, reply.cancelledOrders);
      return judgeExit(request, reply);
    } catch (error) {
      const isAnswered = error instanceof ApiRequestError && error.status !== null;
      return logFailure(error, { mayBeOpen: !isAnswered });
    }
  }

  async function sendNewOrder(): Promise<TicketMessage> {
    const request = buildOrderRequest(ticket, figures, { symbol, outsideRth });
    const changed = await findChange();
    if (changed) return accountChanged(changed);
    const { signalExit, side } = ticket;
    // With the side switched, the order no longer closes the strategy's position.
    const exit = signalExit?.side === side ? signalExit : null;
    if (!exit && ticket.orderRef && (await hasSentEntry(ticket.orderRef))) {
      // The button now sends an order of the user's own, which a second click must not repeat.
      setTicket((current) => ({ ...consumeSignal(current), quantity: '' }));
      return failure((t) => t('tradingOrders.signalAlreadySent'));
    }
    if (!exit) nameOpenExits(request);
    const message = await (exit ? submitExit(request) : submit(request));
    if (message.tone !== 'error') {
      // A reference that arrived meanwhile belongs to the next order.
      setTicket((current) =>
        current.orderRef === ticket.orderRef ? consumeSignal(current) : current,
      );
    }
    return message;
  }

  async function sendChange(edit: OrderEditRequest, price: number): Promise<TicketMessage> {
    const changed = await findChange();
    const passed = findPassedExits(host.openOrders, edit, price);
    const answer = changed
      ? accountChanged(changed)
      : await changeOrder(edit, price, figures.quantity);
    const message =
      answer.tone === 'success' && passed.length > 0 ? exitsPassed(answer, passed) : answer;
    // Another order may have the same id in the other account.
    const isOver = changed !== null || message.tone !== 'error';
    const { current } = latestHost;
    if (isOver && current.orderToEdit === edit) current.onOrderEditComplete();
    return message;
  }

  /** Returns why the order can't be modified, without asking the server. */
  function findObstacle(edit: OrderEditRequest): TicketMessage | null {
    if (!isSameSymbol(edit.symbol, symbol)) {
      const symbols = { orderSymbol: edit.symbol, symbol };
      return failure((t) => t('tradingOrders.cannotModifyDifferentSymbol', symbols));
    }
    return ticket.orderType === 'market'
      ? failure((t) => t('tradingOrders.priceRequiredModification'))
      : null;
  }

  /** Never rejects: every outcome is shown on the ticket. */
  async function send(): Promise<void> {
    const { price } = figures;
    if (!figures.isComplete || price === null) return;
    const track = (status: string) =>
      trackEvent('order_action', {
        feature: 'orders',
        action: orderToEdit ? 'modify_submit' : 'submit',
        status,
        broker: account.broker,
        order_type: ticket.orderType,
        side: ticket.side,
        tp_enabled: ticket.takeProfit.isOn,
        sl_enabled: ticket.stopLoss.isOn,
      });
    track('started');
    const obstacle = orderToEdit && findObstacle(orderToEdit);
    // Keeps the quantity for a repeat order, although the first one has changed the position.
    change({ message: obstacle, openExitIds: [], followsPosition: false });
    if (obstacle) return;

    setIsSending(true);
    const message = await (orderToEdit ? sendChange(orderToEdit, price) : sendNewOrder()).catch(
      (error: unknown) => logFailure(error),
    );
    track(message.tone === 'error' ? 'error' : 'success');
    change({ message: message.tone === 'error' ? { ...message, symbol } : message });
    setIsSending(false);
    // The user has left the ticket and would otherwise miss the failure.
    if (!isInView.current && message.tone !== 'success')
      window.alert(`${symbol}: ${message.write(t)}`);
  }

  function cancelEditing(): void {
    change({ message: null });
    host.onOrderEditComplete();
  }

  const openExits = host.openOrders.filter(({ orderId }) => ticket.openExitIds.includes(orderId));
  return {
    ticket,
    figures,
    account,
    outsideRth,
    openExits,
    isSending,
    change,
    send,
    cancelEditing,
  };
}

export type OrderTicket = ReturnType<typeof useOrderTicket>;
