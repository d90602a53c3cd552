import { useEffect, useState } from 'react';
import { joinSentences } from '../../../shared/coded-texts';
import type { StrategyExecutionRecord } from '../../../shared/strategy-executions';
import { useI18n, type Translate } from '../../foundation/i18n';
import { showBellEntries } from '../../foundation/notifications';
import { showDesktopNotification } from '../../trading';
import { playAlertTone } from '../alerts/play-tone';
import type { Desk } from '../desk/desk';
import { describeError, describeUnsentExit } from './record-error';
import { useOpenOrders } from './use-open-orders';
import { describeNotice, useStrategyNotices } from './use-strategy-notices';

const isPending = ({ status }: StrategyExecutionRecord) => status === 'pending_manual';

function describeOrder(t: Translate, record: StrategyExecutionRecord): string {
  const { side, quantity, symbol } = record.payload;
  const order = { side: t(`tradingOrders.side.${side}`), quantity, symbol };
  if (isPending(record)) return t('strategyApprovals.asks', order);
  const reasons = [describeError(t, record), describeUnsentExit(t, record)];
  const reason = joinSentences(reasons.filter((one) => one !== null));
  return reason
    ? t('strategyApprovals.hasProblem', { ...order, reason })
    : t('strategyApprovals.hasSent', order);
}

/**
 * Tells of strategies on every screen: the bell lists their notices, and the orders that need the user.
 * Each new order has a tone and a desktop notification.
 */
export function useStrategyNews(desk: Desk): void {
  const { t } = useI18n();
  const notices = useStrategyNotices(desk);
  const orders = useOpenOrders(desk);
  const [openedAt] = useState(Date.now);
  const [known] = useState(() => new Set<string>());

  useEffect(() => {
    const open = orders.filter((record) => isPending(record) || record.error);
    const entries = [
      ...notices.map((notice) => ({ ...notice, text: describeNotice(t, notice) })),
      ...open.map((record) => ({ ...record, text: describeOrder(t, record) })),
    ];
    showBellEntries(
      'strategies',
      entries.map(({ id, strategyName: title, text }) => ({ id, title, text, path: '/watchlist' })),
    );

    for (const record of orders) {
      const { id, status, strategyName: title } = record;
      const tag = `strategy-order ${id} ${status}`;
      if (status === 'submitting' || known.has(tag)) continue;
      known.add(tag);
      // An earlier page has announced it.
      if (Date.parse(record.createdAt) < openedAt) continue;
      void playAlertTone('confirmed');
      void showDesktopNotification({ title, body: describeOrder(t, record), tag, silent: true });
    }
  }, [notices, orders, openedAt, known, t]);
  useEffect(() => () => showBellEntries('strategies', []), []);
}
