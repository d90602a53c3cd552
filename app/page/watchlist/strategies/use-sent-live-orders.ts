import { useEffect, useMemo, useState } from 'react';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { showDesktopNotification } from '../../trading';
import type { Desk } from '../desk/desk';

/**
 * Returns the orders that live strategies have sent, which nobody has approved, and notifies the
 * user of each. Of a strategy's orders in one symbol, only the newest is returned.
 */
export function useSentLiveOrders(
  desk: Desk,
  records: readonly StrategyExecutionRecord[],
): StrategyExecutionRecord[] {
  const { t } = useI18n();
  const documents = useStore(desk.strategies, (state) => state.documents);
  const sent = useMemo(() => {
    const newest = new Map<string, StrategyExecutionRecord>();
    const isLive = ({ strategyId }: StrategyExecutionRecord) =>
      documents.find(({ id }) => id === strategyId)?.definition?.executionMode === 'live';
    for (const record of records.toReversed()) {
      const { status, strategyId, symbol } = record;
      if (status === 'live_submitted' && isLive(record)) {
        newest.set(`${strategyId} ${symbol}`, record);
      }
    }
    return [...newest.values()];
  }, [documents, records]);

  const [notified] = useState(() => new Set<string>());
  useEffect(() => {
    for (const { id, strategyName, symbol, payload } of sent) {
      if (notified.has(id)) continue;
      notified.add(id);
      const { side, quantity } = payload;
      const body = t('strategyApprovals.hasSent', {
        side: t(`tradingOrders.side.${side}`),
        quantity,
        symbol,
      });
      void showDesktopNotification({ title: strategyName, body, tag: id, silent: false });
    }
  }, [sent, notified, t]);
  return sent;
}
