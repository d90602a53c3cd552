import { useEffect, useRef, type MouseEvent } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { useDesk } from '../desk/desk';
import { ApprovalCard } from './approval-card';
import { closeCard } from './closed-cards';
import { useOpenOrders } from './use-open-orders';

/**
 * When a card disappears, another one moves under the pointer. Clicks this soon aren't meant for
 * it.
 */
const SETTLE_MS = 600;

/**
 * The orders of strategies that wait for approval, that have failed, or that were sent without
 * approval.
 */
export function OrderCards() {
  const { t } = useI18n();
  const desk = useDesk();
  const shown = useOpenOrders(desk);
  const answers = useStore(desk.strategies, ({ orders }) => orders);

  const settledAt = useRef(0);
  const shownKey = shown.map(({ id }) => id).join();
  useEffect(() => {
    settledAt.current = performance.now() + SETTLE_MS;
  }, [shownKey]);
  const isIntended = ({ timeStamp, detail }: MouseEvent) =>
    detail <= 1 && timeStamp >= settledAt.current;

  if (shown.length === 0) return null;
  return (
    <section
      aria-label={t('strategyApprovals.title')}
      className="flex max-h-64 flex-col gap-2 overflow-y-auto"
    >
      {shown.map((record) => (
        <ApprovalCard
          key={record.id}
          record={record}
          onApprove={(event) => {
            if (isIntended(event)) void answers?.approveRecord(record.id);
          }}
          onReject={(event) => {
            if (isIntended(event)) answers?.rejectRecord(record.id);
          }}
          onClose={() => closeCard(record.id)}
        />
      ))}
    </section>
  );
}
