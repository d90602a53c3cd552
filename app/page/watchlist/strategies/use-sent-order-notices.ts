import { useEffect, useState } from 'react';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { useI18n } from '../../foundation/i18n';
import { showDesktopNotification } from '../../trading';

/** Notifies the user of each order that a strategy sends without asking while the page is open. */
export function useSentOrderNotices(sent: readonly StrategyExecutionRecord[]): void {
  const { t } = useI18n();
  const [openedAt] = useState(Date.now);
  const [notified] = useState(() => new Set<string>());
  useEffect(() => {
    for (const { id, strategyName, symbol, payload, createdAt } of sent) {
      if (notified.has(id) || Date.parse(createdAt) < openedAt) continue;
      notified.add(id);
      const { side, quantity } = payload;
      const body = t('strategyApprovals.hasSent', {
        side: t(`tradingOrders.side.${side}`),
        quantity,
        symbol,
      });
      void showDesktopNotification({ title: strategyName, body, tag: id, silent: false });
    }
  }, [sent, notified, openedAt, t]);
}
