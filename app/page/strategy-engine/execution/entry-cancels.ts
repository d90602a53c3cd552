import type { BrokerOrder, OrderId } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import type { ClientStrategyEvaluation } from '../../../shared/strategy-evaluations';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { isRecent } from '../../../shared/recency';
import { requestErrorText } from '../../foundation/api/error-texts';
import { listPendingEntries } from '../orders/order-reference';
import type { ExecutionApi } from './execution-api';
import { executionKeyOf, explain, makeRecord } from './records';

/** A broker may list an order for a while after it has accepted its cancellation. */
const REPEAT_AFTER_MS = 30_000;

interface EntryCancelsOptions {
  api: Pick<ExecutionApi, 'cancelOrder'>;
  /** Shows an order that couldn't be cancelled. */
  report: (record: StrategyExecutionRecord) => void;
  now: () => number;
}

/** Cancels a strategy's entries that haven't filled, when it asks for that by `cancel_order`. */
export function createEntryCancels({ api, report, now }: EntryCancelsOptions) {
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
      const record = makeRecord(run, `${executionKeyOf(run)}:${orderId}`, {
        symbol,
        side: action === 'BUY' ? 'buy' : 'sell',
        intent: 'entry',
        orderType: stopPrice ? 'stop' : limitPrice ? 'limit' : 'market',
        quantity: order.remaining,
        limitPrice,
        stopPrice,
      });
      const explanation = explain([codedText('CANCEL_FAILED', { reason })]);
      report({ ...record, status: 'error', outcome: 'unknown', ...explanation });
    }
  }

  return {
    cancel(run: ClientStrategyEvaluation): void {
      if (!run.report?.result.actions.some(({ type }) => type === 'cancel_order')) return;
      for (const order of listPendingEntries(run.context, run.strategy.id)) void cancel(run, order);
    },
  };
}
