import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import { isRecent } from '../../../shared/recency';
import { explain } from '../../../shared/strategy-outcomes';
import { requestErrorText } from '../../foundation/api/error-texts';
import { listPendingEntries } from '../orders/order-reference';
import { makeRecord } from './records';
import type { DeskParts } from './types';

/** A broker may list an order for a while after it has accepted its cancellation. */
const REPEAT_AFTER_MS = 30_000;

/** Returns the function that cancels a strategy's entries that haven't filled, when it asks for that by `cancel_order`. */
export function createEntryCancels({
  api,
  journal,
  now,
}: Pick<DeskParts, 'api' | 'journal' | 'now'>) {
  const cancelledAt = new Map<OrderId, number>();

  async function cancel(run: ClientStrategyEvaluation, order: BrokerOrder): Promise<void> {
    const { orderId, symbol, action, lmtPrice: limitPrice, auxPrice: stopPrice } = order;
    const last = cancelledAt.get(orderId);
    if (last !== undefined && isRecent(last, REPEAT_AFTER_MS, now())) return;
    cancelledAt.set(orderId, now());
    try {
      await api.cancelOrder(orderId, run.context.accountName);
    } catch (error) {
      const reason = [requestErrorText(error, '')];
      const entry = {
        symbol,
        side: action === 'BUY' ? 'buy' : 'sell',
        intent: 'entry',
        orderType: stopPrice ? 'stop' : limitPrice ? 'limit' : 'market',
        quantity: order.remaining,
        limitPrice,
        stopPrice,
      } as const;
      const record = makeRecord(run, entry, `cancel-${orderId}`);
      const explanation = explain([codedText('CANCEL_FAILED', { reason })]);
      const failed = { ...record, status: 'error', outcome: 'unknown', ...explanation } as const;
      journal.note(failed, { hasCard: true });
    }
  }

  return (run: ClientStrategyEvaluation): void => {
    if (!run.report?.result.actions.some(({ type }) => type === 'cancel_order')) return;
    for (const order of listPendingEntries(run.context, run.strategy.id)) void cancel(run, order);
  };
}
